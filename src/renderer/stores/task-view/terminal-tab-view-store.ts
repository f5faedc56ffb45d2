import { compareStructural, makeAutoObservable, reaction } from 'mobx'

import * as strip from '../tabs/index.ts'
import type { TerminalManagerStore, TerminalStore } from '../terminals/index.ts'

export interface TerminalTabsSnapshot {
  tabOrder?: string[]
  activeTabId?: string
}

/** The order of a task's terminals in the drawer, and the active one. */
export class TerminalTabViewStore implements strip.TabStripState {
  readonly resource: TerminalManagerStore
  tabOrder: string[] = []
  activeTabId: string | undefined = undefined
  /** True while the drawer shows a script instead of the active terminal. */
  isBehindScript = false
  readonly #stopFollowing: () => void

  constructor(terminals: TerminalManagerStore) {
    this.resource = terminals
    makeAutoObservable(this, { resource: false }, { autoBind: true })
    const stops = [
      reaction(
        () => [...terminals.terminals.keys()],
        ids => this.#follow(ids),
        { equals: compareStructural },
      ),
      reaction(
        () => this.activeTabId,
        () => this.setBehindScript(false),
      ),
    ]
    this.#stopFollowing = () => stops.forEach(stop => stop())
  }

  get tabs(): TerminalStore[] {
    return this.tabOrder.flatMap(id => this.resource.terminals.get(id) ?? [])
  }

  get activeTab(): TerminalStore | undefined {
    return this.resource.terminals.get(this.activeTabId ?? '')
  }

  get snapshot(): TerminalTabsSnapshot {
    return { tabOrder: [...this.tabOrder], activeTabId: this.activeTabId }
  }

  /** The terminals load later. Ids that no longer exist are then removed. */
  restoreSnapshot({ tabOrder, activeTabId }: TerminalTabsSnapshot): void {
    if (tabOrder) this.tabOrder = tabOrder
    if (activeTabId) this.activeTabId = activeTabId
  }

  setBehindScript(isBehindScript: boolean): void {
    this.isBehindScript = isBehindScript
  }

  setActiveTab(id: string): void {
    strip.setTabActive(this, id)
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

  /** Deletes the terminal. If it was the last one, a new one is created. */
  async removeTab(id: string): Promise<void> {
    const isGone = await this.resource.deleteTerminal(id).then(
      () => true,
      () => false,
    )
    if (isGone && this.resource.terminals.size === 0) await this.addDefaultTerminal()
  }

  /** Creates a terminal and shows it at once, so that it gets the next keys. */
  async addDefaultTerminal(): Promise<void> {
    const id = crypto.randomUUID()
    const creation = this.resource.createDefaultTerminal(id)
    this.setActiveTab(id)
    // The store has already shown the error.
    await creation.catch(() => {})
  }

  closeActiveTab(): void {
    if (this.activeTabId !== undefined) void this.removeTab(this.activeTabId)
  }

  dispose(): void {
    this.#stopFollowing()
  }

  #follow(ids: string[]): void {
    const kept = this.tabOrder.filter(id => ids.includes(id))
    this.tabOrder = [...kept, ...ids.filter(id => !kept.includes(id))]
    if (this.activeTabId === undefined || !ids.includes(this.activeTabId)) this.activeTabId = this.tabOrder[0]
  }
}
