import { makeAutoObservable, observableShallow } from 'mobx'

import type { ViewId } from './views.ts'

/** A place to which the person can go back: a view or a tab of a task. */
export type HistoryEntry =
  | { kind: 'view'; viewId: ViewId; params: object }
  | { kind: 'tab'; projectId: string; taskId: string; tabId: string }

const MAX_STACK_SIZE = 50

/** The project to which the place belongs, if any. */
export function projectOf(entry: HistoryEntry): string | undefined {
  return Reflect.get(entry.kind === 'tab' ? entry : entry.params, 'projectId') as string | undefined
}

/** Each project counts as a place of its own. Other views count as one place each, whatever their parameters. */
function entriesEqual(a: HistoryEntry, b: HistoryEntry): boolean {
  if (a.kind === 'tab') return b.kind === 'tab' && a.tabId === b.tabId && a.taskId === b.taskId
  if (b.kind === 'tab' || a.viewId !== b.viewId) return false
  return a.viewId !== 'project' || projectOf(a) === projectOf(b)
}

/** The history behind the back and forward buttons. It contains views and tabs of tasks. */
export class NavigationHistoryStore {
  /** Oldest first. */
  entries: HistoryEntry[] = []
  /** Index of the current place, or -1 if there is none. */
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

  /** Adds a place after the current one, and removes the places that lay ahead. */
  push(entry: HistoryEntry): void {
    // A task has no entry of its own: its tabs add theirs.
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

  /** Removes places that no longer exist, and duplicates that become neighbours by that. */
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
