import type { PtyExitInfo } from '#shared/events.ts'
import type { TerminalSize } from '#shared/terminals.ts'

export type { TerminalSize }

/** The size until a view reports its own. */
export const DEFAULT_SIZE: TerminalSize = { cols: 80, rows: 24 }

/** A program in a pseudo-terminal, on this machine or on an SSH host. Handlers are called in the order they came. */
export interface IPtySession {
  readonly id: string
  /** Of a program on this machine. */
  readonly pid?: number
  /** As it was last set. */
  readonly size: TerminalSize
  write(data: string): void
  resize(cols: number, rows: number): void
  kill(): void
  /** Pauses the program's output. Nothing is lost: it is delivered later, at the latest when the program ends. */
  pause(): void
  resume(): void
  onData(handler: (data: string) => void): void
  onExit(handler: (info: PtyExitInfo) => void): void
}
