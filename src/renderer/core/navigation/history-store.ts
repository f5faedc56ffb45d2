import { makeAutoObservable, observableShallow } from 'mobx'

import type { ViewId } from './views.ts'

/** A place to which the person can go back: a view, or a tab of a task. */
export type HistoryEntry =
  | { kind: 'view'; viewId: ViewId; params: object }
  | { kind: 'tab'; projectId: string; taskId: string; tabId: string }

const MAX_STACK_SIZE = 50

/** Each project is a place of its own; other views are one place, whatever they were told. */
function entriesEqual(a: HistoryEntry, b: HistoryEntry): boolean {
  if (a.kind === 'tab') return b.kind === 'tab' && a.tabId === b.tabId && a.taskId === b.taskId
  if (b.kind === 'tab' || a.viewId !== b.viewId) return false
  return a.viewId !== 'project' || Reflect.get(a.params, 'projectId') === Reflect.get(b.params, 'projectId')
}

/** Back and forward, over views and over the tabs of tasks. */
export class NavigationHistoryStore {
  /** The oldest first. */
  entries: HistoryEntry[] = []
  /** The present place; -1 while there is none. */
  index = -1
  navigating = false

  constructor() {
    makeAutoObservable(this, { entries: observableShallow }, { autoBind: true })
  }

  get canGoBack(): boolean {
    return this.index > 0
  }

  get canGoForward(): boolean {
    return this.index < this.entries.length - 1
  }

  /** Goes on from the present place, which drops what lay ahead. */
  push(entry: HistoryEntry): void {
    // A task's places are its tabs, and those report themselves.
    if (entry.kind === 'view' && entry.viewId === 'task') return
    const current = this.entries[this.index]
    if (this.navigating || (current && entriesEqual(current, entry))) return
    this.entries = [...this.entries.slice(0, this.index + 1), entry].slice(-MAX_STACK_SIZE)
    this.index = this.entries.length - 1
  }

  back(apply: (entry: HistoryEntry) => void): void {
    if (this.canGoBack) this.#go(this.index - 1, apply)
  }

  forward(apply: (entry: HistoryEntry) => void): void {
    if (this.canGoForward) this.#go(this.index + 1, apply)
  }

  /** Forgets places that are gone, and steps that would then lead to where one already is. */
  prune(isGone: (entry: HistoryEntry) => boolean): void {
    const current = this.entries[this.index]
    const left: HistoryEntry[] = []
    let index: number | undefined
    for (const entry of this.entries) {
      if (isGone(entry)) continue
      const previous = left.at(-1)
      if (!previous || !entriesEqual(previous, entry)) left.push(entry)
      if (entry === current) index = left.length - 1
    }
    this.entries = left
    this.index = index ?? left.length - 1
  }

  #go(index: number, apply: (entry: HistoryEntry) => void): void {
    this.index = index
    this.navigating = true
    try {
      apply(this.entries[index]!)
    } finally {
      this.navigating = false
    }
  }
}

export const navigationHistory = new NavigationHistoryStore()
