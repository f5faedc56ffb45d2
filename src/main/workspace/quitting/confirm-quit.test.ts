import { beforeEach, expect, test, vi } from 'vitest'

import { IDLE, type AgentStatus, type ConversationState } from '#shared/agent-state.ts'
import { makePtySessionId } from '#shared/pty-session-id.ts'

import { agentStates } from '../../agents/agent-states/index.ts'
import { ptySessionRegistry, type IPtySession } from '../../agents/pty/index.ts'
import { forgetDevServer, rememberDevServer } from '../../agents/terminals/dev-servers.ts'
import { db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { shell } from '../../core/shell/index.ts'
import { findBusyTerminals } from '../task-actions/index.ts'
import { taskManager } from '../tasks/index.ts'
import { confirmQuit } from './index.ts'

const showMessage = vi.spyOn(shell, 'showMessage')
const running = new Set<string>()
const states: ConversationState[] = []
vi.spyOn(agentStates, 'list').mockImplementation(() => states)
vi.spyOn(ptySessionRegistry, 'get').mockImplementation(id => (running.has(id) ? ({} as IPtySession) : undefined))
const isBusy = async (terminalId: string) => {
  if (terminalId === 'on a silent host') await new Promise(() => {})
  return terminalId === 'unknown' ? undefined : terminalId !== 'at rest'
}
vi.spyOn(taskManager, 'getTask').mockImplementation(
  id =>
    ({
      conversations: { survivesQuit: id === 'in tmux' },
      terminals: { isBusy },
    }) as ReturnType<typeof taskManager.getTask>,
)

beforeEach(freshDatabase)
beforeEach(() => {
  running.clear()
  states.length = 0
  showMessage.mockReset().mockResolvedValue(1)
  run(db.insertInto('projects').values({ id: 'p', name: 'p', path: '/p' }))
  for (const id of ['here', 'in tmux']) {
    run(db.insertInto('tasks').values({ id, project_id: 'p', name: id, status: 'todo' }))
  }
})

function addAgent(id: string, taskId: string, status: AgentStatus, isRunning = true): void {
  run(db.insertInto('conversations').values({ id, project_id: 'p', task_id: taskId, title: id }))
  states.push({ conversationId: id, taskId, state: { ...IDLE, status } })
  if (isRunning) running.add(makePtySessionId('p', taskId, id))
}

test('nobody is asked when no agent would be interrupted', async () => {
  addAgent('done', 'here', 'completed')
  addAgent('gone', 'here', 'working', false)
  addAgent('kept', 'in tmux', 'working')
  expect(await confirmQuit()).toBe(true)
  expect(showMessage).not.toHaveBeenCalled()
})

test('programs in terminals are named, unless they go on or are only servers', async () => {
  const add = (id: string, taskId = 'here') =>
    run(db.insertInto('terminals').values({ id, project_id: 'p', task_id: taskId, ssh: false, name: id }))
  for (const id of ['at rest', 'unknown', 'server']) add(id)
  add('kept', 'in tmux')
  const server = { scopeId: 'here', terminalId: 'server' }
  rememberDevServer({ ...server, url: 'http://localhost:1' })
  expect(await confirmQuit()).toBe(true)
  add('on a silent host')
  add('training')
  expect(await confirmQuit()).toBe(false)
  expect(showMessage).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ text: 'A program runs in the terminal "training" of here and will be ended.' }),
  )
  expect(await findBusyTerminals(['in tmux'])).toEqual(['"kept" of in tmux'])
  forgetDevServer(server)
})

test('the question says how many agents would be interrupted, and is shown once', async () => {
  addAgent('a', 'here', 'working')
  addAgent('b', 'here', 'awaiting-input')
  const openWindow = vi.fn(async () => {})
  expect(await Promise.all([confirmQuit({ openWindow }), confirmQuit({ openWindow })])).toEqual([false, false])
  expect(openWindow).toHaveBeenCalledOnce()
  expect(showMessage).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({
      text: '2 agents are at work and will be ended.',
      buttons: ['Quit', 'Cancel'],
      isRisky: true,
    }),
  )
  showMessage.mockResolvedValue(0)
  expect(await confirmQuit({ action: 'Restart' })).toBe(true)
  showMessage.mockRejectedValue(new Error('The window is closed'))
  expect(await confirmQuit()).toBe(true)
})
