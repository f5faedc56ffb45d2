/*
 * Drives a TabManagerStore through opening, closing, moving and restoring tabs, on top of a
 * ConversationManagerStore and a main process whose replies the tests define. New stores are made
 * before each test, while navigation, unsaved files and agent states belong to modules and are
 * shared. Changes to the conversations go through MobX actions, and the tabs follow them without a
 * call. The text from `strip` shows order, previews and the active tab in one comparison.
 */
import { runInAction } from 'mobx'
import { afterEach, beforeEach, expect, test } from 'vitest'

import { IDLE, type AgentStatus } from '#shared/agent-state.ts'
import type { Conversation } from '#shared/conversations.ts'
import { HEAD_MODE } from '#shared/git.ts'

import { isAskedFor } from '../../core/focus/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { connectMainProcess, type TestMainProcess } from '../../core/rpc/testing.ts'
import { agentStates, ConversationManagerStore, ConversationStore } from '../conversations/index.ts'
import { modelStates } from '../models/index.ts'
import { TabManagerStore } from './index.ts'

const talk = (id: string, isInitialConversation = false) =>
  ({ id, taskId: 't', projectId: 'p', title: id, isInitialConversation }) as Conversation

let main: TestMainProcess
let conversations: ConversationManagerStore
let tabs: TabManagerStore

beforeEach(() => {
  main = connectMainProcess({ 'conversations.getAgentStates': () => [] })
  // Unsaved files and the current page outlive a test. Without this, one.ts would still count as
  // unsaved in the tests after the one that marks it.
  modelStates.dirtyUris.clear()
  navigation.navigate('home')
  // b is second but marked as initial, so `initializeDefault` opening b shows that the flag
  // decides and not the position.
  conversations = new ConversationManagerStore('p', 't', [talk('a'), talk('b', true), talk('c')])
  tabs = new TabManagerStore(conversations, 'w')
})
afterEach(() => {
  tabs.dispose()
  conversations.dispose()
})

/** Returns the tabs as text such as "a~ b*": a is a preview, and b is active. */
const strip = () =>
  tabs.tabOrder
    .map(id => tabs.entries.get(id)!)
    .map(tab => {
      const name = tab.kind === 'conversation' ? tab.conversationId : tab.path
      return `${name}${tab.isPreview ? '~' : ''}${tab.tabId === tabs.resolvedActiveTabId ? '*' : ''}`
    })
    .join(' ')
const diff = (path: string, group: 'disk' | 'staged' = 'disk') =>
  ({ path, type: 'git', group, originalRef: HEAD_MODE }) as const

test('a preview is replaced by the next preview of the same kind', () => {
  tabs.initializeDefault()
  tabs.openFilePreview('one.ts')
  tabs.openDiffPreview(diff('one.ts'))
  const [, file, change] = tabs.tabOrder
  tabs.openFilePreview('two.png')
  tabs.openDiffPreview(diff('two.ts'))
  expect(strip()).toBe('b two.png~ two.ts~*')
  expect(tabs.entries.get(file!)).toMatchObject({ renderer: { kind: 'image' }, isLoading: true })
  // The file tab keeps its id when it shows another file, while a diff preview gets a new id at
  // the same position.
  expect(tabs.tabOrder[1]).toBe(file)
  expect(tabs.tabOrder[2]).not.toBe(change)

  // Opening for good turns a preview into a lasting tab in place, and a later preview of the same
  // file only selects it. A staged diff is a tab of its own, even for the same path.
  tabs.openFile('two.png')
  tabs.openDiff(diff('two.ts'), 'modified')
  tabs.openFilePreview('two.png')
  expect(strip()).toBe('b two.png* two.ts')
  tabs.openDiff(diff('two.ts', 'staged'))
  expect(strip()).toBe('b two.png two.ts two.ts*')
})

test('a preview with unsaved changes keeps its tab', () => {
  tabs.openFilePreview('one.ts')
  runInAction(() => modelStates.dirtyUris.add('file:///workspace%3Aw/one.ts'))
  expect(tabs.resolvedTabs).toMatchObject([{ isDirty: true, isActive: true }])
  tabs.openFilePreview('two.ts')
  expect(strip()).toBe('one.ts two.ts~*')
})

test('a tab closes with its conversation, but not while that is being created', () => {
  for (const id of ['a', 'b', 'new']) tabs.openConversation(id)
  expect(tabs.resolvedTabs).toHaveLength(2)
  runInAction(() => conversations.creating.set('new', talk('new')))
  runInAction(() => conversations.conversations.delete('b'))
  expect(strip()).toBe('a new*')
  runInAction(() => {
    conversations.conversations.set('new', new ConversationStore(talk('new')))
    conversations.creating.delete('new')
  })
  expect(tabs.resolvedTabs).toHaveLength(2)
  runInAction(() => conversations.creating.set('failed', talk('failed')))
  tabs.openConversation('failed')
  // A creation that fails leaves `creating` without reaching `conversations`, so the tab closes
  // and the last remaining one becomes active.
  runInAction(() => conversations.creating.delete('failed'))
  expect(strip()).toBe('a new*')
})

test('the tab of an agent that started by itself stays behind the one that the person sees', () => {
  tabs.addConversation('a')
  tabs.addConversation('b')
  expect(strip()).toBe('a b*')
  navigation.navigate('task', { projectId: 'p', taskId: 't' })
  tabs.addConversation('c')
  expect(strip()).toBe('a b* c')
  const closeAll = () => tabs.resolvedTabs.forEach(({ tabId }) => tabs.closeTab(tabId))
  // Both additions below start from an empty strip. They differ in the conversation: b is the
  // initial one and asks for the focus, while a only becomes active.
  closeAll()
  // The person has created it together with the task.
  tabs.addConversation('b')
  expect([strip(), isAskedFor('task')]).toEqual(['b*', true])
  closeAll()
  tabs.addConversation('a')
  // The person may be typing something else.
  expect([strip(), isAskedFor('task')]).toEqual(['a*', false])
})

test('a new run of an automation takes over the tabs of earlier ones that nobody uses', () => {
  const run = (id: string, automationId = 'nightly') => {
    runInAction(() => conversations.conversations.set(id, new ConversationStore({ ...talk(id), automationId })))
    tabs.addConversation(id)
  }
  tabs.openConversation('a')
  run('1')
  tabs.openConversation('c')
  run('2')
  run('other', 'weekly')
  expect(strip()).toBe('a 2 c other*')

  // 2 is now at work, and 3 will hold typed text, so neither gives up its tab and 4 is added at
  // the end.
  agentStates.note('t', '2', 'prompted')
  run('3')
  conversations.conversations.get('3')!.noteInput('wait')
  run('4')
  expect(strip()).toBe('a 2 c other 3 4*')
  navigation.navigate('task', { projectId: 'p', taskId: 't' })
  // 2 is free after its exit, so 5 takes its place. 4 stays active because the task is now on
  // screen.
  agentStates.note('t', '2', 'exited')
  run('5')
  expect(strip()).toBe('a 5 c other 3 4*')
  // Ctrl+C drops the typed text, which frees 3 as well. Now 5 and 3 are both unused: 6 takes the
  // place of 3, and 5 closes.
  conversations.conversations.get('3')!.noteInput('\u0003')
  run('6')
  expect(strip()).toBe('a c other 6 4*')
})

test('an agent that is shown counts as seen, and one that waits without a tab gets one', () => {
  tabs.openConversation('a')
  const [a, b] = ['a', 'b'].map(id => conversations.conversations.get(id)!)
  agentStates.start()
  const becomes = (conversationId: string, status: AgentStatus) =>
    main.tell('agent:state-changed', { taskId: 't', conversationId, state: { ...IDLE, status, seen: false } })
  becomes('a', 'completed')
  becomes('b', 'completed')
  // a is the active tab, but the task is not on screen, so it does not count as seen. Navigating
  // there marks a, but not b, which has no tab.
  expect(a!.seen).toBe(false)
  navigation.navigate('task', { projectId: 'p', taskId: 't' })
  expect([a!.seen, b!.seen]).toEqual([true, false])
  becomes('a', 'error')
  expect(a!.seen).toBe(true)
  tabs.openConversation('b')
  expect(b!.seen).toBe(true)

  becomes('a', 'awaiting-input')
  // a waits too but already has a tab, so the strip stays the same. c has none, so it is opened
  // and selected below.
  tabs.showWaitingAgent()
  expect(strip()).toBe('a b*')
  becomes('c', 'awaiting-input')
  tabs.showWaitingAgent()
  expect(strip()).toBe('a b c*')
})

test('tabs are restored as they were', () => {
  tabs.openConversation('a')
  tabs.openFilePreview('notes.md')
  tabs.openDiff({ ...diff('one.ts'), prNumber: 7 }, 'added')
  tabs.setActiveTab(tabs.tabOrder[1]!)
  tabs.updateRenderer('notes.md', () => ({ kind: 'markdown-source' }))
  const saved = JSON.parse(JSON.stringify(tabs.snapshot))
  const before = strip()
  const again = new TabManagerStore(conversations, 'w')
  again.restoreSnapshot(saved)
  tabs.dispose()
  tabs = again
  expect(strip()).toBe(before)
  expect(tabs.activeFileEntry).toMatchObject({ renderer: { kind: 'markdown' }, isPreview: true })
  expect(tabs.snapshot).toEqual(saved)
  // No tab has this id, so the first one is shown as active. `closeActiveTab` then closes nothing,
  // not even that one.
  tabs.restoreSnapshot({ activeTabId: 'gone' })
  expect(strip()).toBe('a* notes.md~ one.ts')
  tabs.closeActiveTab()
  expect(tabs.tabOrder).toHaveLength(3)
})

test('a restored tab of a deleted conversation closes as soon as the conversations are known', async () => {
  for (const id of ['a', 'b']) tabs.openConversation(id)
  const saved = JSON.parse(JSON.stringify(tabs.snapshot))
  runInAction(() => conversations.conversations.delete('b'))
  tabs.restoreSnapshot(saved)
  expect(strip()).toBe('a*')

  let answer: () => Conversation[] = () => {
    throw new Error('database is locked')
  }
  connectMainProcess({ 'conversations.getConversationsForTask': () => answer() })
  const later = new ConversationManagerStore('p', 't')
  const again = new TabManagerStore(later, 'w')
  again.restoreSnapshot(saved)
  await later.load().catch(() => {})
  // A failed load says nothing about which conversations exist, so both tabs stay. An empty list
  // does, and closes them.
  expect(again.tabOrder).toHaveLength(2)
  answer = () => []
  await later.load()
  expect(again.tabOrder).toEqual([])
  again.dispose()
  later.dispose()
})

test('renaming a folder updates the tabs of its files', () => {
  // `src-old` begins with the same letters as `src` but is another folder, so its file must not
  // move.
  for (const path of ['src/a.ts', 'src-old/b.ts', 'src/deep/c.png']) tabs.openFile(path)
  tabs.moveFiles('src', 'lib')
  expect(tabs.openFilePaths).toEqual(['lib/a.ts', 'src-old/b.ts', 'lib/deep/c.png'])
  tabs.moveFiles('lib/a.ts', 'lib/a.md')
  expect(tabs.entries.get(tabs.tabOrder[0]!)).toMatchObject({ renderer: { kind: 'markdown' } })

  tabs.openDiff(diff('src/a.ts'))
  tabs.moveFiles('src', 'lib')
  tabs.moveFiles('lib', 'new')
  expect(tabs.activeDiffEntry).toMatchObject({ path: 'new/a.ts', oldPath: 'src/a.ts' })
})
