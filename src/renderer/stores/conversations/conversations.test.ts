import { autorun } from 'mobx'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'

import type { AgentState } from '#shared/agent-state.ts'
import type { Conversation } from '#shared/conversations.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { toastManager } from '../../core/toast/toast.ts'
import { disposeAllPtys } from '../pty/index.ts'
import {
  agentReports,
  ConversationManagerStore,
  formatConversationTitleForDisplay,
  nextDefaultConversationTitle,
} from './index.ts'
import { soundPlayer } from './sound-player.ts'

const listeners = new Map<string, Set<(data: unknown) => unknown>>()
let stored: Conversation[]
let refused: string | undefined
let tones: number[]
let notifications: { enabled: boolean; sound: boolean; soundFocusMode: string }
const invoke = vi.fn((channel: string, ...args: any[]): Promise<unknown> => {
  if (channel === refused) return Promise.reject(new Error('out of order'))
  if (channel === 'conversations.getConversationsForTask') return Promise.resolve(stored)
  if (channel === 'conversations.createConversation') return Promise.resolve(talk(args[0].id))
  if (channel === 'pty.subscribe') return Promise.resolve({ success: true, data: { buffer: '', isFirstLook: true } })
  return Promise.resolve({ value: notifications })
})
const asked = (channel: string) => invoke.mock.calls.filter(([name]) => name === channel).map(([, ...args]) => args)
const tell = (channel: string, data: unknown) => listeners.get(channel)?.forEach(listener => listener(data))

const talk = (id: string, taskId = 't'): Conversation => ({
  id,
  title: id,
  taskId,
  projectId: 'p',
  providerId: 'claude',
  resume: false,
  lastInteractedAt: null,
  isInitialConversation: false,
  automationId: null,
})
const says = (conversationId: string, type: string, notificationType?: string, appFocused = false) =>
  tell('agent:event', { event: { type, conversationId, taskId: 't', payload: { notificationType } }, appFocused })

class Tone {
  gain = { setValueAtTime() {}, exponentialRampToValueAtTime() {} }
  start() {}
  stop() {}
  connect(next: unknown) {
    return next
  }
}

beforeAll(() => {
  Object.defineProperty(document, 'fonts', { value: { load: () => Promise.resolve() }, configurable: true })
  vi.stubGlobal('tolvan', {
    invoke,
    eventSend: () => {},
    eventOn: (channel: string, listener: () => void) => {
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(listener))
      return () => all.delete(listener)
    },
  })
  vi.stubGlobal(
    'AudioContext',
    class {
      currentTime = 0
      resume = () => Promise.resolve()
    },
  )
  vi.stubGlobal('GainNode', Tone)
  vi.stubGlobal(
    'OscillatorNode',
    class extends Tone {
      constructor(_: unknown, { frequency }: { frequency: number }) {
        super()
        tones.push(frequency)
      }
    },
  )
  agentReports.start()
})
beforeEach(() => {
  stored = []
  refused = undefined
  tones = []
  notifications = { enabled: true, sound: true, soundFocusMode: 'always' }
  queryClient.clear()
  invoke.mockClear()
  return disposeAllPtys
})

function open(...ids: string[]) {
  const manager = new ConversationManagerStore(
    'p',
    't',
    ids.map(id => talk(id)),
  )
  const get = (id: string) => manager.conversations.get(id)!
  return { manager, get }
}

test('a task shows its most urgent status, and an agent only an unseen one', () => {
  const { manager, get } = open('a', 'b')
  const status = () => [manager.taskStatus, get('a').indicatorStatus]
  expect(status()).toEqual([null, null])
  get('b').setWorking()
  says('a', 'notification', 'auth_success')
  expect(status()).toEqual(['working', null])
  says('a', 'notification', 'permission_prompt')
  expect(status()).toEqual(['awaiting-input', 'awaiting-input'])
  get('a').markSeen()
  expect(status()).toEqual(['working', null])
  tell('agent:session-exited', { conversationId: 'b' })
  expect([...status(), get('a').status]).toEqual([null, null, 'awaiting-input'])

  says('a', 'stop')
  says('b', 'error')
  expect(status()).toEqual(['error', 'completed'])
  get('b').markSeen()
  expect(status()).toEqual(['completed', 'completed'])
  get('a').clearWorking()
  expect(get('a').status).toBe('completed')
  manager.dispose()
})

test('a request for permission stays until the agent reports something else', () => {
  const { manager, get } = open('a')
  says('a', 'notification', 'permission_prompt')
  get('a').setWorking()
  expect(get('a').status).toBe('awaiting-input')
  says('a', 'notification', 'idle_prompt')
  get('a').setWorking()
  expect([get('a').status, get('a').seen]).toEqual(['working', true])
  // After a reload of the page, only the main process knows the state.
  const working: AgentState = { status: 'working', seen: true, lastNotificationType: null }
  expect(asked('conversations.noteAgentState')).toEqual([['a', working]])
  manager.dispose()
})

test('a report that arrives before the conversation has loaded is kept', async () => {
  expectLogged(/ConversationManagerStore: conversation gone not found after load/)
  says('early', 'notification', 'idle_prompt')
  tell('agent:session-exited', { conversationId: 'ended' })
  const { manager, get } = open('early', 'ended', 'fresh')
  expect(get('early').indicatorStatus).toBe('awaiting-input')
  for (const id of ['early', 'ended', 'fresh', 'gone']) await manager.markConversationWorking(id)
  expect(['early', 'ended', 'fresh'].map(id => get(id).status)).toEqual(['awaiting-input', 'idle', 'working'])
  manager.dispose()

  // The kept state has been used, and must not be applied when the task is opened again.
  const next = open('early')
  expect(next.get('early').status).toBe('idle')
  next.manager.dispose()
})

test('after a reload, the window knows what agents wait for, and connects to running ones', async () => {
  const { manager, get } = open('known')
  const asks: AgentState = { status: 'awaiting-input', seen: true, lastNotificationType: 'permission_prompt' }
  agentReports.recall([
    { conversationId: 'known', isRunning: true, state: asks },
    { conversationId: 'later', isRunning: true, state: asks },
    { conversationId: 'rests', isRunning: false },
  ])
  const later = open('later', 'rests')
  for (const store of [get('known'), later.get('later')]) {
    expect([store.status, store.indicatorStatus]).toEqual(['awaiting-input', null])
    await vi.waitFor(() => expect(store.session.status).toBe('ready'))
  }
  expect(later.get('rests').session.status).toBe('disconnected')
  expect(asked('conversations.noteAgentState')).toEqual([])
  manager.dispose()
  later.manager.dispose()
})

test('the list is loaded when it is first observed, and again after a failure', async () => {
  stored = [talk('a')]
  refused = 'conversations.getConversationsForTask'
  const manager = new ConversationManagerStore('p', 't')
  const look = () => autorun(() => manager.conversations.size)
  const stop = look()
  await vi.waitFor(() => expect(asked(refused!)).toHaveLength(1))
  await expect(manager.load()).rejects.toThrow('out of order')
  stop()
  refused = undefined
  look()()
  await vi.waitFor(() => expect([...manager.conversations.keys()]).toEqual(['a']))
  expect(manager.conversations.get('a')!.session.status).toBe('disconnected')
  manager.dispose()
})

test('a new conversation counts as being created until its agent runs, and is removed if it cannot start', async () => {
  const { manager, get } = open('a')
  const params = { projectId: 'p', taskId: 't', provider: 'claude', title: 'New' }
  const known: string[] = []
  const stop = autorun(() => known.push([...manager.conversations.keys(), ...manager.creating].join(' ')))
  await manager.createConversation({ ...params, id: 'b' })
  // It was always in one of the two lists, so its tab stayed open.
  expect(known).toEqual(['a', 'a b', 'a b'])
  await vi.waitFor(() => expect(get('b').session.status).toBe('ready'))

  const say = vi.spyOn(toastManager, 'add')
  refused = 'conversations.createConversation'
  await expect(manager.createConversation({ ...params, id: 'c' })).rejects.toThrow('out of order')
  expect(known.slice(3)).toEqual(['a b c', 'a b'])
  expect(asked('conversations.deleteConversation')).toEqual([['p', 't', 'c']])
  expect(say.mock.lastCall![0]).toMatchObject({ title: 'Failed to start the agent', description: 'out of order' })
  stop()
  manager.dispose()
})

test('a rejected change is undone', async () => {
  const { manager, get } = open('a')
  const store = get('a')
  refused = 'conversations.renameConversation'
  const renamed = manager.renameConversation('a', 'New')
  expect(store.data.title).toBe('New')
  await expect(renamed).rejects.toThrow('out of order')
  expect(store.data.title).toBe('a')
  refused = 'conversations.deleteConversation'
  const deleted = manager.deleteConversation('a')
  expect(manager.conversations.size).toBe(0)
  await expect(deleted).rejects.toThrow('out of order')
  expect(get('a')).toBe(store)
  manager.dispose()
})

test('a conversation created by the main process is reported once', () => {
  const { manager, get } = open('a')
  const opened = vi.fn()
  manager.setOnRemoteConversationCreated(opened)
  for (const conversation of [talk('a'), talk('x', 'other'), talk('b'), talk('b')]) {
    tell('conversation:created', { conversation })
  }
  expect([opened.mock.calls, get('b').session.status]).toEqual([[['b']], 'connecting'])
  manager.dispose()
})

test('a sound is played when an agent asks or finishes, as set in the settings', async () => {
  says('unknown', 'error')
  says('unknown', 'notification', 'idle_prompt')
  await vi.waitFor(() => expect(tones).toEqual([880, 1100]))
  says('unknown', 'stop', undefined, true)
  await vi.waitFor(() => expect(tones.slice(2)).toEqual([523.25, 659.25, 783.99]))

  const unfocused = { enabled: true, sound: true, soundFocusMode: 'unfocused' }
  for (const change of [{ enabled: false }, { sound: false }, {}]) {
    queryClient.clear()
    notifications = { ...unfocused, ...change }
    await soundPlayer.play('task_complete', true)
  }
  expect(tones).toHaveLength(5)
  await soundPlayer.play('task_complete', false)
  expect(tones).toHaveLength(8)
})

test.each([
  [[], 'Claude (1)'],
  [['Claude (1)', 'Claude (3)'], 'Claude (2)'],
  [['claude (1)', 'Claude (02)', 'Claude (0)', 'My Claude (2)', 'Claude (2) '], 'Claude (2)'],
  [['Claude (99999999999999999999)'], 'Claude (1)'],
])('after %j comes %s', (titles, next) => {
  const others = [{ providerId: 'codex', title: 'Claude (1)' }]
  const own = titles.map(title => ({ providerId: 'claude', title }))
  expect(nextDefaultConversationTitle('claude', [...others, ...own])).toBe(next)
})

test('a default title always has the same form', () => {
  expect(formatConversationTitleForDisplay('claude', 'claude (2)')).toBe('Claude (2)')
  expect(formatConversationTitleForDisplay('claude', 'Codex (2)')).toBe('Codex (2)')
  expect(formatConversationTitleForDisplay(null, 'claude (2)')).toBe('claude (2)')
})
