/** A comment on a line of a changed file, kept until it is sent to the agent. */
export interface DraftComment {
  id: string
  taskId: string
  /** Relative to the workspace's folder. */
  filePath: string
  /** The line number in the changed version, starting at 1. */
  lineNumber: number
  /** The text of the line when it was last seen. */
  lineContent: string | null
  content: string
  createdAt: string
  updatedAt: string
}
