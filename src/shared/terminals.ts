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
