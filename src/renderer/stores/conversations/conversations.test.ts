import { autorun } from 'mobx'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'

import { IDLE, type AgentCall, type AgentState } from '#shared/agent-state.ts'
import type { Conversation } from '#shared/conversations.ts'
import { ok } from '#shared/result.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { toastManager } from '../../core/toast/toast.ts'
import { disposeAllPtys } from '../pty/index.ts'
import {
  agentStates,
  ConversationManagerStore,
  formatConversationTitleForDisplay,
  nextDefaultConversationTitle,
} from './index.ts'
import { soundPlayer } from './sound-player.ts'

const listeners = new Map<string, Set<(data: unknown) => unknown>>()
let stored: Conversation[]
let refused: string | undefined
/** Why the agent can't start in a stranger's folder. */
let heldBack: string | undefined
/** The conversations that the main process puts to rest. */
let rested: string[]
let tones: number[]
let notifications: { enabled: boolean; sound: boolean; soundFocusMode: string }
const invoke = vi.fn((channel: string, ...args: any[]): Promise<unknown> => {
  if (channel === refused) return Promise.reject(new Error('out of order'))
  if (channel === 'conversations.getConversationsForTask') return Promise.resolve(stored)
  if (channel === 'conversations.restConversations') return Promise.resolve(rested)
  if (channel === 'conversations.createConversation') return Promise.resolve(talk(args[0].id))
  if (channel === 'conversations.allowConversation') heldBack = undefined
  if (channel === 'conversations.ensureConversationSession') {
    return Promise.resolve(heldBack ? { success: false, error: { type: 'held-back', message: heldBack } } : ok())
  }
  if (channel === 'conversations.getAgentStates') return Promise.resolve([change('resting', 'completed', 'r')])
  if (channel === 'pty.subscribe')
    return Promise.resolve({ success: true, data: { buffer: '', resizes: [], openQuestions: '' } })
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
/** What the main process sends when an agent's state has changed to something new for the person. */
function change(conversationId: string, status: AgentState['status'], taskId = 't', more: Partial<AgentState> = {}) {
  const state = { ...IDLE, status, seen: status === 'idle' || status === 'working', ...more }
  return { conversationId, taskId, state }
}
const becomes = (...args: Parameters<typeof change>) => tell('agent:state-changed', change(...args))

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
  agentStates.start()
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

test('a task shows its most urgent status, also when it is not live', async () => {
  await vi.waitFor(() => expect([agentStates.taskStatus('r'), agentStates.hasNews('r')]).toEqual(['completed', true]))
  const { manager, get } = open('a', 'b')
  const status = () => [agentStates.taskStatus('t'), get('a').indicatorStatus]
  expect(status()).toEqual([null, null])
  becomes('b', 'working')
  expect([...status(), agentStates.hasNews('t')]).toEqual(['working', null, false])
  becomes('a', 'awaiting-input')
  get('a').markSeen()
  expect([...status(), agentStates.hasNews('t')]).toEqual(['awaiting-input', 'awaiting-input', false])
  expect(asked('conversations.noteAgentState')).toEqual([['a', 'seen']])
  becomes('a', 'completed')
  becomes('b', 'interrupted')
  expect(status()).toEqual(['interrupted', 'completed'])
  manager.dispose()
  expect(status()).toEqual(['interrupted', 'completed'])
  for (const id of ['a', 'b']) becomes(id, 'idle')
})

test.each([
  // While the agent asks for something, every answer counts.
  ['awaiting-input', ['1'], ['answered']],
  ['awaiting-input', ['\u001B[B', '\u001B[B', '\r'], ['answered']],
  ['awaiting-input', ['y', '\r'], ['answered', 'submitted']],
  ['awaiting-input', ['w', 'h', 'y', '\r'], ['prompted']],
  ['awaiting-input', ['\u001B[<0;3;4M', '\u001B[I', 'x', '\u0003'], ['stopped']],
  ['awaiting-input', ['\u001B'], ['stopped']],
  // Otherwise only a message does.
  ['completed', ['1', '\r', '\u001B[A', '\r'], ['submitted', 'submitted']],
  ['completed', ['fix it', '\u001B[D', '\r'], ['prompted']],
  ['completed', ['登录', '\r'], ['prompted']],
  // Shift+Enter and the line breaks of a pasted text send nothing.
  ['completed', ['one', '\n', 'two', '\u001B[200~three\rfour\u001B[201~'], []],
  // Ctrl+C clears a typed text first.
  ['working', ['y', '\u0003', '\u0003', '\u001B'], ['stopped', 'stopped']],
] as const)('an agent that is %s and gets %j', (status, keys, noted) => {
  const { manager, get } = open('a')
  becomes('a', status)
  for (const key of keys) get('a').noteInput(key)
  expect(asked('conversations.noteAgentState').map(([, happening]) => happening)).toEqual(noted)
  manager.dispose()
  becomes('a', 'idle')
})

test.each(['opencode', 'copilot'])('%s works on after one Escape, unless that answers its question', providerId => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const manager = new ConversationManagerStore('p', 't', [{ ...talk('a'), providerId }])
  const escape = (waitMs = 0) => {
    vi.advanceTimersByTime(waitMs)
    manager.conversations.get('a')!.noteInput('\u001B')
    return asked('conversations.noteAgentState').length
  }
  becomes('a', 'working')
  expect([escape(), escape(6000), escape(1000)]).toEqual([0, 0, 1])
  becomes('a', 'awaiting-input')
  expect(escape(6000)).toBe(2)
  manager.dispose()
  becomes('a', 'idle')
  vi.useRealTimers()
})

test('an answer does not become part of a half-typed message', () => {
  const { manager, get } = open('a')
  const type = (...keys: string[]) => keys.map(key => get('a').noteInput(key))
  becomes('a', 'working')
  type('f', 'i', 'x')
  becomes('a', 'awaiting-input')
  type('1')
  expect(get('a').status).toBe('working')
  expect(type('\r', '\r')).toEqual([true, false])
  manager.dispose()
  becomes('a', 'idle')
})

test('a text that was added by a click is sent with the next Enter', () => {
  const { manager, get } = open('a')
  get('a').noteFilled()
  expect(['\r', '\r'].map(key => get('a').noteInput(key))).toEqual([true, false])
  manager.dispose()
})

test('the terminals of agents that run already are connected', async () => {
  const { manager, get } = open('runs', 'rests')
  await manager.connect(['runs', 'gone'])
  await vi.waitFor(() => expect(get('runs').session.status).toBe('ready'))
  expect(get('rests').session.status).toBe('disconnected')
  manager.dispose()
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
  const stop = autorun(() => known.push([...manager.conversations.keys(), ...manager.creating.keys()].join(' ')))
  const creation = manager.createConversation({ ...params, id: 'b' })
  // Otherwise the next one would get the same title.
  expect(manager.titles.map(({ title }) => title)).toEqual(['a', 'New'])
  await creation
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

test('an agent that was held back can be started anyway, also where its terminal shows its last end', async () => {
  const { manager, get } = open('a')
  const { session } = get('a')
  const stop = autorun(() => session.status)
  await vi.waitFor(() => expect(session.status).toBe('ready'))
  heldBack = 'A stranger wrote this.'
  tell('agent:held-back', { projectId: 'p', taskId: 't', conversationId: 'a' })
  await vi.waitFor(() => expect([session.error, get('a').isHeldBack]).toEqual([heldBack, true]))
  const attempts = asked('conversations.ensureConversationSession').length
  // It is told at each attempt, which must not lead to the next one.
  tell('agent:held-back', { projectId: 'p', taskId: 't', conversationId: 'a' })
  expect(asked('conversations.ensureConversationSession')).toHaveLength(attempts)
  await get('a').startAnyway()
  await vi.waitFor(() => expect([session.status, get('a').isHeldBack]).toEqual(['ready', false]))
  expect(asked('conversations.allowConversation')).toEqual([['t', 'a']])
  stop()
  manager.dispose()
})

test('the agents of runs rest when nobody uses them, and are back at the next look', async () => {
  const { manager, get } = open('own')
  for (const id of ['run', 'shown', 'used']) {
    tell('conversation:created', { conversation: { ...talk(id), automationId: 'nightly' } })
  }
  const stop = autorun(() => get('shown').session.status)
  const statuses = () => ['own', 'run', 'shown', 'used'].map(id => get(id).session.status)
  get('own').connect()
  await vi.waitFor(() => expect(statuses()).toEqual(Array(4).fill('ready')))
  rested = ['run', 'shown']
  await manager.restRuns(7)
  expect(asked('conversations.restConversations')).toEqual([[['run', 'shown', 'used'], 7]])
  expect(statuses()).toEqual(['ready', 'disconnected', 'connecting', 'ready'])
  await vi.waitFor(() => expect(get('shown').session.status).toBe('ready'))
  stop()
  const look = autorun(() => get('run').session.status)
  await vi.waitFor(() => expect(get('run').session.status).toBe('ready'))
  look()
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

test('a conversation created by the main process is reported, also if it has been loaded already', () => {
  const { manager, get } = open('a')
  const opened = vi.fn()
  manager.setOnRemoteConversationCreated(opened)
  for (const conversation of [talk('a'), talk('x', 'other'), talk('b')]) {
    tell('conversation:created', { conversation })
  }
  expect([opened.mock.calls, get('b').session.status]).toEqual([[['a'], ['b']], 'connecting'])
  manager.dispose()
})

test('a sound is played when an agent asks or finishes, as set in the settings', async () => {
  const call = (kind?: AgentCall, appFocused = false) => tell('agent:event', { event: {}, appFocused, call: kind })
  call()
  call('needs_attention')
  await vi.waitFor(() => expect(tones).toEqual([880, 1100]))
  call('task_complete', true)
  await vi.waitFor(() => expect(tones.slice(2)).toEqual([523.25, 659.25, 783.99]))

  const unfocused = { enabled: true, sound: true, soundFocusMode: 'unfocused' }
  for (const changed of [{ enabled: false }, { sound: false }, {}]) {
    queryClient.clear()
    notifications = { ...unfocused, ...changed }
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
