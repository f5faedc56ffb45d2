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
