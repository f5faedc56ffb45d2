import { beforeEach, expect, test, vi } from 'vitest'

import { ok } from '#shared/result.ts'

import { db, first, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { taskManager } from '../tasks/index.ts'
import { conversationEvents } from './conversation-events.ts'
import {
  createConversation,
  deleteConversation,
  ensureConversationSession,
  getConversations,
  getConversationsForTask,
  renameConversation,
  touchConversation,
} from './conversations.ts'

const provider = { startSession: vi.fn(async () => ok()), stopSession: vi.fn(async () => {}) }
const heard = vi.fn()
const NEW = { projectId: 'p', taskId: 't', title: 'Plan', provider: 'claude' }
const stored = (id: string) => first(db.selectFrom('conversations').selectAll().where('id', '=', id))

beforeEach(() => {
  const closeDatabase = freshDatabase()
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  for (const id of ['t', 'old']) {
    run(db.insertInto('tasks').values({ id, project_id: 'p', name: id, status: 'in_progress' }))
  }
  const capture = vi.spyOn(telemetryService, 'capture').mockImplementation((...event) => void heard(...event))
  const stopListening = (['conversation:created', 'conversation:renamed', 'conversation:deleted'] as const).map(hook =>
    conversationEvents.on(hook, (...args: unknown[]) => void heard(hook, ...args)),
  )
  const live = { conversations: provider } as unknown as ReturnType<typeof taskManager.getTask>
  const getTask = vi.spyOn(taskManager, 'getTask').mockImplementation(id => (id === 'gone' ? undefined : live))
  return () => {
    capture.mockRestore()
    getTask.mockRestore()
    vi.clearAllMocks()
    for (const stop of stopListening) stop()
    closeDatabase()
  }
})

test('a conversation is stored, announced and started', async () => {
  const size = { cols: 100, rows: 30 }
  const created = await createConversation({ ...NEW, autoApprove: false, initialSize: size, initialPrompt: 'Go' })
  expect(created).toMatchObject({ title: 'Plan', autoApprove: false, resume: false, isInitialConversation: false })
  expect(created).not.toHaveProperty('cwd')
  expect(stored(created.id)).toMatchObject({ config: '{"autoApprove":false}', provider: 'claude' })
  expect(provider.startSession).toHaveBeenCalledExactlyOnceWith(created, size, false, 'Go')
  expect(heard.mock.calls).toEqual([
    ['conversation:created', created],
    ['conversation_created', expect.objectContaining({ is_first_in_task: true, conversation_id: created.id })],
  ])

  const second = await createConversation({ ...NEW, id: 'c2', isInitialConversation: true })
  expect(second).toMatchObject({ id: 'c2', isInitialConversation: true })
  expect(stored('c2')?.config).toBeNull()
  expect(heard).toHaveBeenLastCalledWith('conversation_created', expect.objectContaining({ is_first_in_task: false }))
  expect(getConversationsForTask('p', 't')).toEqual([created, second])
})

test('a task that is not live gets no conversation, and a conversation whose agent fails stays', async () => {
  await expect(createConversation({ ...NEW, id: 'c', taskId: 'gone' })).rejects.toThrow('Task not found')
  expect([stored('c'), heard.mock.calls]).toEqual([undefined, []])
  provider.startSession.mockRejectedValueOnce(new Error('no such program'))
  await expect(createConversation({ ...NEW, id: 'c' })).rejects.toThrow('no such program')
  expect(stored('c')).toBeDefined()
})

test('lists leave out archived tasks, and tolerate a damaged row', async () => {
  await createConversation({ ...NEW, id: 'c', cwd: 'sub' })
  await createConversation({ ...NEW, id: 'old', taskId: 'old' })
  run(db.updateTable('tasks').set({ archived_at: '2026-01-01' }).where('id', '=', 'old'))
  run(db.updateTable('conversations').set({ config: '{"cwd":' }).where('id', '=', 'c'))
  expect(getConversations().map(({ id, cwd }) => [id, cwd])).toEqual([['c', undefined]])
  expect(getConversationsForTask('p', 'old')).toHaveLength(1)
})

test('it can be renamed, touched, looked at and deleted', async () => {
  await createConversation({ ...NEW, id: 'c' })
  heard.mockClear()
  renameConversation('c', 'Better')
  renameConversation('unknown', 'Better')
  touchConversation('c', '2026-02-03T04:05:06.789Z')
  expect(stored('c')).toMatchObject({ title: 'Better', last_interacted_at: '2026-02-03T04:05:06.789Z' })

  await ensureConversationSession('p', 't', 'c')
  expect(provider.startSession).toHaveBeenLastCalledWith(
    expect.objectContaining({ id: 'c', resume: true }),
    undefined,
    true,
  )
  provider.startSession.mockClear()
  await ensureConversationSession('p', 't', 'unknown')
  await ensureConversationSession('p', 'gone', 'c')
  expect(provider.startSession).not.toHaveBeenCalled()

  await deleteConversation('other', 't', 'c')
  expect(stored('c')).toBeDefined()
  await deleteConversation('p', 't', 'c')
  expect(stored('c')).toBeUndefined()
  expect(provider.stopSession).toHaveBeenLastCalledWith('c')
  expect(heard.mock.calls.map(([hook]) => hook as string)).toEqual([
    'conversation:renamed',
    'conversation:deleted',
    'conversation_deleted',
    'conversation:deleted',
    'conversation_deleted',
  ])
})
