export interface TerminalSize {
  cols: number
  rows: number
}

export interface TerminalRecord {
  id: string
  taskId: string
  ssh: boolean
  projectId: string
  name: string
}

export interface CreateTerminalParams {
  id: string
  projectId: string
  taskId: string
  name: string
  initialSize?: TerminalSize
}

/** A development server that was started in a terminal. */
export interface DevServer {
  /** The task's id, or the workspace's id for a script. */
  scopeId: string
  terminalId: string
  url: string
}

/** A size that a terminal got, and the offset in its output from which it holds. */
export interface TerminalResize extends TerminalSize {
  at: number
}

/** The latest output of a terminal, for one that opens later. */
export interface LatestOutput {
  buffer: string
  /** The sizes for which `buffer` was drawn. The first one holds from the beginning. */
  resizes: TerminalResize[]
}

/** The colours of terminals in the window's theme, such as "#1c1f24". */
export interface TerminalColours {
  foreground: string
  background: string
  cursor: string
  /** The 16 colours that programs choose by number. */
  palette: string[]
}

/** A file that a program prints can contain thousands of questions. No program waits for so many answers. */
export const MAX_ANSWERS = 100
