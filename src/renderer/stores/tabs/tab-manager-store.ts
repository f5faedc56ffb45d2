import { action, compareStructural, makeAutoObservable, reaction } from 'mobx'

import type { ChangeStatus } from '#shared/git.ts'
import { isWithin } from '#shared/paths.ts'

import { stopAsking } from '../../core/focus/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { setTelemetryConversationScope } from '../../core/telemetry/index.ts'
import type { ConversationManagerStore, ConversationStore } from '../conversations/index.ts'
import type { DiffComparison, DiffTarget } from '../diff-view/index.ts'
import { buildMonacoModelPath, workspaceModelRoot } from '../model-addresses/index.ts'
import { modelStates } from '../models/index.ts'
import {
  fileFields,
  makeDiffTab,
  newConversationTab,
  newId,
  type AnyTabEntry,
  type ConversationTabEntry,
  type DiffTabStore,
  type FileRenderer,
  type FileTabStore,
  type TabSnapshot,
} from './tab-entries.ts'
import * as strip from './tab-strip.ts'

export interface TabManagerSnapshot {
  tabs?: TabSnapshot[]
  activeTabId?: string
}

/** A tab with everything that the tab bar needs. */
export type ResolvedTab = { isActive: boolean } & (
  | (ConversationTabEntry & { store: ConversationStore })
  | DiffTabStore
  | (Pick<FileTabStore, 'kind' | 'tabId' | 'path' | 'isPreview'> & { isDirty: boolean; bufferUri: string })
)

/** The tabs of a task's main area: agents, files and diffs in one strip. */
export class TabManagerStore implements strip.TabStripState {
  readonly conversations: ConversationManagerStore
  /** Prefix of the URIs of the task's editor models. */
  readonly modelRootPath: string
  readonly entries = new Map<string, AnyTabEntry>()
  tabOrder: string[] = []
  activeTabId: string | undefined = undefined
  readonly #stops: (() => void)[]

  constructor(conversations: ConversationManagerStore, workspaceId: string) {
    this.conversations = conversations
    this.modelRootPath = workspaceModelRoot(workspaceId)
    makeAutoObservable(this, { conversations: false, modelRootPath: false }, { autoBind: true })
    this.#stops = [this.#closeWithConversations(), this.#markSeen(), this.#tellAnalytics()]
  }

  /** Whether this task is shown in the window. */
  get isVisible(): boolean {
    return navigation.shownTask?.taskId === this.conversations.taskId
  }

  /** The id of the active tab. While there are tabs, one of them is always active. */
  get resolvedActiveTabId(): string | undefined {
    const { activeTabId } = this
    return activeTabId !== undefined && this.entries.has(activeTabId) ? activeTabId : this.tabOrder[0]
  }

  get activeDescriptor(): AnyTabEntry | undefined {
    return this.entries.get(this.resolvedActiveTabId ?? '')
  }

  get activeConversationId(): string | undefined {
    const active = this.activeDescriptor
    return active?.kind === 'conversation' ? active.conversationId : undefined
  }

  /** Also undefined while the conversation is being created. */
  get activeConversation(): ConversationStore | undefined {
    return this.conversations.conversations.get(this.activeConversationId ?? '')
  }

  get activeFileEntry(): FileTabStore | undefined {
    const active = this.activeDescriptor
    return active?.kind === 'file' ? active : undefined
  }

  get activeFilePath(): string | null {
    return this.activeFileEntry?.path ?? null
  }

  get activeDiffEntry(): DiffTabStore | undefined {
    const active = this.activeDescriptor
    return active?.kind === 'diff' ? active : undefined
  }

  get previewFileEntry(): FileTabStore | undefined {
    return this.#find('file', tab => tab.isPreview)
  }

  get previewDiffEntry(): DiffTabStore | undefined {
    return this.#find('diff', tab => tab.isPreview)
  }

  get openFilePaths(): string[] {
    return this.#tabs.flatMap(tab => (tab.kind === 'file' ? [tab.path] : []))
  }

  /** Excludes tabs whose conversation has not loaded yet. */
  get resolvedTabs(): ResolvedTab[] {
    return this.#tabs.flatMap((tab): ResolvedTab[] => {
      const isActive = tab.tabId === this.resolvedActiveTabId
      if (tab.kind === 'diff') return [{ ...tab, isActive }]
      if (tab.kind === 'conversation') {
        const store = this.conversations.conversations.get(tab.conversationId)
        return store ? [{ ...tab, store, isActive }] : []
      }
      const { kind, tabId, path, isPreview } = tab
      const bufferUri = this.#bufferUri(path)
      return [{ kind, tabId, path, isPreview, isActive, bufferUri, isDirty: modelStates.dirtyUris.has(bufferUri) }]
    })
  }

  get snapshot(): TabManagerSnapshot {
    const tabs = this.#tabs.map(tab => {
      if (tab.kind !== 'file') return tab
      const { kind, tabId, path, isPreview } = tab
      return { kind, tabId, path, isPreview }
    })
    return { tabs, activeTabId: this.activeTabId }
  }

  restoreSnapshot({ tabs, activeTabId }: TabManagerSnapshot): void {
    if (tabs) {
      this.entries.clear()
      this.tabOrder = []
      for (const tab of tabs) this.#append(tab.kind === 'file' ? { ...tab, ...fileFields(tab.path) } : tab)
    }
    if (activeTabId) this.activeTabId = activeTabId
    // The program may have been killed right after a conversation was deleted.
    this.#closeStrayTabs()
  }

  /** Opens the first conversation, for a task without a saved view. */
  initializeDefault(): void {
    const first = [...this.conversations.conversations.values()].find(each => each.isInitialConversation)
    if (first) this.openConversation(first.data.id)
  }

  openConversation(conversationId: string): void {
    const tab = this.#find('conversation', each => each.conversationId === conversationId)
    this.#open(tab ?? newConversationTab(conversationId))
  }

  /** Shows an agent that waits for an answer and has no tab. Otherwise, the active tab stays. */
  showWaitingAgent(): void {
    const hasTab = (id: string) => this.#find('conversation', tab => tab.conversationId === id) !== undefined
    const all = [...this.conversations.conversations.values()]
    const hidden = all.find(({ status, data }) => status === 'awaiting-input' && !hasTab(data.id))
    if (hidden) this.openConversation(hidden.data.id)
  }

  /**
   * For conversations that the person did not start. They may be typing to another agent, so its tab stays in front.
   */
  addConversation(conversationId: string): void {
    const shown = this.isVisible ? this.resolvedActiveTabId : undefined
    this.#replaceEarlierRuns(conversationId)
    this.openConversation(conversationId)
    if (shown !== undefined) strip.setTabActive(this, shown)
    // The first one was asked for together with the task.
    else if (this.isVisible && !this.activeConversation?.isInitialConversation) stopAsking('task')
  }

  openFile(path: string): void {
    this.#open(this.#findFile(path) ?? { kind: 'file', tabId: newId(), isPreview: false, ...fileFields(path) })
  }

  openFilePreview(path: string): void {
    const open = this.#findFile(path)
    if (open) {
      this.#show(open)
      return
    }
    const preview = this.previewFileEntry
    if (preview && !modelStates.dirtyUris.has(this.#bufferUri(preview.path))) {
      this.#show(Object.assign(preview, fileFields(path)))
      return
    }
    // A preview with unsaved changes becomes a normal tab.
    if (preview) preview.isPreview = false
    this.#show({ kind: 'file', tabId: newId(), isPreview: true, ...fileFields(path) })
  }

  /** The refs are not compared: a file has one tab for each kind of comparison. */
  openDiff(target: DiffTarget, status?: ChangeStatus): void {
    const open = this.#findDiff(target)
    if (open && status) open.status = status
    this.#open(open ?? makeDiffTab(target, { status, isPreview: false }))
  }

  openDiffPreview(target: DiffTarget, status?: ChangeStatus): void {
    const open = this.#findDiff(target)
    const preview = this.previewDiffEntry
    const tab = open ?? makeDiffTab(target, { status, isPreview: true })
    if (!open && preview) {
      // Use a new tab id, because an editor stores its scroll position by the tab's id.
      this.#replace(preview, tab)
    }
    this.#show(tab)
  }

  closeTab(tabId: string): void {
    this.entries.delete(tabId)
    strip.removeTabId(this, tabId)
  }

  /** Closes a tab that the person did not close. Another one then takes its place, but must not get the keyboard. */
  dropTab(tabId: string): void {
    const isActive = tabId === this.resolvedActiveTabId
    this.closeTab(tabId)
    if (isActive && this.isVisible) stopAsking('task')
  }

  closeActiveTab(): void {
    if (this.activeTabId !== undefined) this.closeTab(this.activeTabId)
  }

  setActiveTab(tabId: string): void {
    strip.setTabActive(this, tabId)
  }

  reorderTabs(from: number, to: number): void {
    strip.reorderTabIds(this, from, to)
  }

  setNextTabActive(): void {
    strip.setNextTabActive(this)
  }

  setPreviousTabActive(): void {
    strip.setPreviousTabActive(this)
  }

  setTabActiveIndex(index: number): void {
    strip.setTabActiveIndex(this, index)
  }

  /** Turns a preview into a normal tab. */
  pinTab(tabId: string): void {
    const tab = this.entries.get(tabId)
    if (tab) tab.isPreview = false
  }

  /** Call this after a file, or a folder that contains it, was renamed. */
  moveFiles(from: string, to: string): void {
    for (const tab of this.#tabs) {
      if (tab.kind === 'conversation' || !isWithin(tab.path, from)) continue
      const path = to + tab.path.slice(from.length)
      if (tab.kind === 'file') Object.assign(tab, fileFields(path))
      // Staged and committed versions keep their name.
      else if (tab.diffGroup === 'disk') Object.assign(tab, { path, oldPath: tab.oldPath ?? tab.path })
    }
  }

  updateRenderer(path: string, change: (renderer: FileRenderer) => FileRenderer): void {
    const tab = this.#findFile(path)
    if (tab) tab.renderer = change(tab.renderer)
  }

  setImageContent(path: string, content: string, failure?: string): void {
    Object.assign(this.#findFile(path) ?? {}, { content, failure, isLoading: false })
  }

  setFileTotalSize(path: string, totalSize: number): void {
    Object.assign(this.#findFile(path) ?? {}, { totalSize })
  }

  /** Lets a diff tab go on with another comparison of its file. Its position in the tab bar stays. */
  transitionDiffTab(tabId: string, comparison: DiffComparison): void {
    const tab = this.entries.get(tabId)
    if (tab?.kind !== 'diff') return
    Object.assign(tab, { modifiedRef: undefined, prNumber: undefined, status: undefined, ...comparison })
  }

  dispose(): void {
    for (const stop of this.#stops) stop()
  }

  get #tabs(): AnyTabEntry[] {
    return this.tabOrder.flatMap(id => this.entries.get(id) ?? [])
  }

  #find<K extends AnyTabEntry['kind']>(
    kind: K,
    isMeant: (tab: Extract<AnyTabEntry, { kind: K }>) => boolean,
  ): Extract<AnyTabEntry, { kind: K }> | undefined {
    type Tab = Extract<AnyTabEntry, { kind: K }>
    return this.#tabs.find((tab): tab is Tab => tab.kind === kind && isMeant(tab as Tab))
  }

  #findFile(path: string): FileTabStore | undefined {
    return this.#find('file', tab => tab.path === path)
  }

  #findDiff({ path, group }: DiffTarget): DiffTabStore | undefined {
    return this.#find('diff', tab => tab.path === path && tab.diffGroup === group)
  }

  #bufferUri(path: string): string {
    return buildMonacoModelPath(this.modelRootPath, path)
  }

  #replace(old: AnyTabEntry, tab: AnyTabEntry): void {
    this.entries.delete(old.tabId)
    this.entries.set(tab.tabId, tab)
    this.tabOrder[this.tabOrder.indexOf(old.tabId)] = tab.tabId
  }

  /**
   * Gives a new run of an automation the tab of the last one, and closes those of all others, unless they are in use.
   * Otherwise there would be hundreds after a week.
   */
  #replaceEarlierRuns(conversationId: string): void {
    const { conversations } = this.conversations
    const automationId = conversations.get(conversationId)?.data.automationId
    if (!automationId || this.#find('conversation', tab => tab.conversationId === conversationId)) return
    const shown = this.isVisible ? this.resolvedActiveTabId : undefined
    const earlier = this.#tabs.filter(tab => {
      const store = tab.kind === 'conversation' ? conversations.get(tab.conversationId) : undefined
      return store?.data.automationId === automationId && tab.tabId !== shown && !store.isInUse()
    })
    const last = earlier.pop()
    for (const { tabId } of earlier) this.dropTab(tabId)
    if (last) this.#replace(last, newConversationTab(conversationId))
  }

  #append(tab: AnyTabEntry): void {
    this.entries.set(tab.tabId, tab)
    strip.addTabId(this, tab.tabId)
  }

  #show(tab: AnyTabEntry): void {
    if (!this.entries.has(tab.tabId)) this.#append(tab)
    strip.setTabActive(this, tab.tabId)
  }

  /** Opens a normal tab, not a preview. */
  #open(tab: AnyTabEntry): void {
    tab.isPreview = false
    this.#show(tab)
  }

  #closeWithConversations(): () => void {
    const { conversations: manager } = this
    return reaction(
      () => [manager.isLoaded, ...manager.conversations.keys(), ...manager.creating.keys()],
      () => this.#closeStrayTabs(),
      { equals: compareStructural },
    )
  }

  /** Closes the tabs of deleted conversations. Conversations that are being created keep their tabs. */
  #closeStrayTabs(): void {
    const { isLoaded, conversations, creating } = this.conversations
    if (!isLoaded) return
    for (const tab of this.#tabs) {
      if (tab.kind !== 'conversation') continue
      if (!conversations.has(tab.conversationId) && !creating.has(tab.conversationId)) this.dropTab(tab.tabId)
    }
  }

  #markSeen(): () => void {
    return reaction(
      () => (this.isVisible && this.activeConversation?.seen === false ? this.activeConversation : undefined),
      action(unseen => unseen?.markSeen()),
      { fireImmediately: true },
    )
  }

  #tellAnalytics(): () => void {
    return reaction(
      () => [this.isVisible, this.activeConversationId] as const,
      ([isVisible, conversationId]) => isVisible && setTelemetryConversationScope(conversationId),
      { equals: compareStructural },
    )
  }
}
