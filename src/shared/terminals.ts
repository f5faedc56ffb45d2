export interface TerminalRecord {
  id: string
  taskId: string
  ssh: boolean
  projectId: string
  name: string
}
