import type { TerminalSize } from '#shared/terminals.ts'

import { resizeSession } from '../pty/index.ts'
import { MINIMUM_SIZE } from './measure.ts'

/** While somebody drags an edge, programs need not draw anew for each step. */
const QUIET_MS = 60

/** Gives all sessions of one pane one size, so that a change of tab never makes a program break its lines anew. */
export class PaneSizer {
  /** What the sessions were given last. */
  size: TerminalSize | null = null
  #sessionIds: string[] = []
  #timer: ReturnType<typeof setTimeout> | undefined

  /** A session that joins gets the pane's size at once. */
  setSessions(sessionIds: string[]): void {
    const { size } = this
    const joined = sessionIds.filter(id => !this.#sessionIds.includes(id))
    this.#sessionIds = sessionIds
    if (size) for (const id of joined) resizeSession(id, size)
  }

  /** What fits into the pane. Counts when it has not changed for a moment. */
  report(cols: number, rows: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      const size = { cols: Math.max(MINIMUM_SIZE.cols, cols), rows: Math.max(MINIMUM_SIZE.rows, rows) }
      this.size = size
      for (const id of this.#sessionIds) resizeSession(id, size)
    }, QUIET_MS)
  }

  dispose(): void {
    clearTimeout(this.#timer)
  }
}
