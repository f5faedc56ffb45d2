import type { TerminalSize } from '#shared/terminals.ts'

import { resizeSession } from '../pty/index.ts'
import { MINIMUM_SIZE } from './measure.ts'

/** While somebody drags an edge, programs should not redraw for each step. */
const QUIET_MS = 60

/** Gives all sessions of a pane the same size, so that no program has to wrap its lines again when the tab changes. */
export class PaneSizer {
  /** The size that the sessions were last given. */
  size: TerminalSize | null = null
  #sessionIds: string[] = []
  #timer: ReturnType<typeof setTimeout> | undefined

  /** A new session gets the pane's size at once. */
  setSessions(sessionIds: string[]): void {
    const { size } = this
    const joined = sessionIds.filter(id => !this.#sessionIds.includes(id))
    this.#sessionIds = sessionIds
    if (size) for (const id of joined) resizeSession(id, size)
  }

  /** Reports how many cells fit into the pane. Applied once the size has not changed for a moment. */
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
