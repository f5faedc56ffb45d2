import type { IDisposable, Terminal } from '@xterm/xterm'

import {
  buildLogicalLines,
  collectTerminalSearchMatches,
  type LogicalLine,
  type TerminalSearchMatch,
} from './matches.ts'

/** Half a frame, so that the page can draw and take keys in between. */
const TURN_MS = 8

/** The text of a terminal. It is kept between two searches if the terminal has not changed. */
export class TerminalText {
  readonly #terminal: Terminal
  readonly #listeners: IDisposable[]
  #changes = 0
  #lines: { afterChange: number; lines: LogicalLine[] } | undefined
  #search = new AbortController()

  constructor(terminal: Terminal) {
    this.#terminal = terminal
    const noteChange = () => {
      this.#changes++
    }
    this.#listeners = [
      terminal.onWriteParsed(noteChange),
      terminal.onResize(noteChange),
      terminal.buffer.onBufferChange(noteChange),
    ]
  }

  /** Returns undefined if it was stopped, or if another search has begun meanwhile. */
  async search(query: string): Promise<TerminalSearchMatch[] | undefined> {
    this.stop()
    this.#search = new AbortController()
    const { signal } = this.#search
    // Moves up with the text when the terminal removes the oldest rows.
    const marker = this.#terminal.registerMarker()
    const firstRow = marker.line
    const removed = () => firstRow - marker.line
    try {
      const lines = await this.#read(removed, signal)
      const matches = lines && (await inTurns(collectTerminalSearchMatches(lines, query), signal))
      if (signal.aborted) return undefined
      return matches?.map(match => ({ ...match, row: match.row - removed() })).filter(({ row }) => row >= 0)
    } finally {
      marker.dispose()
    }
  }

  async #read(removed: () => number, signal: AbortSignal): Promise<LogicalLine[] | undefined> {
    const afterChange = this.#changes
    if (this.#lines?.afterChange === afterChange) return this.#lines.lines
    this.#lines = undefined
    const lines = await inTurns(buildLogicalLines(this.#terminal.buffer.active, removed), signal)
    if (lines) this.#lines = { afterChange, lines }
    return lines
  }

  stop(): void {
    this.#search.abort()
  }

  dispose(): void {
    this.stop()
    this.#lines = undefined
    for (const listener of this.#listeners) listener.dispose()
  }
}

async function inTurns<T>(steps: Generator<undefined, T>, signal: AbortSignal): Promise<T | undefined> {
  let end = performance.now() + TURN_MS
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
    if (performance.now() < end) continue
    await new Promise(resolve => setTimeout(resolve))
    if (signal.aborted) return undefined
    end = performance.now() + TURN_MS
  }
}
