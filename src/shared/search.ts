export type SearchKind = 'project' | 'task' | 'conversation'

export interface SearchRequest {
  /** The typed text. When it is blank, the items that were used last are returned. */
  query: string
  /** The project and task that the window shows. */
  context?: { projectId?: string; taskId?: string }
}

export interface SearchResult {
  kind: SearchKind
  id: string
  projectId: string | null
  taskId: string | null
  title: string
  subtitle: string
  /** Lower is better. */
  score: number
}
