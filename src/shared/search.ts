export type SearchKind = 'project' | 'task' | 'conversation'

export interface SearchRequest {
  /** As typed. Blank asks for what was used last. */
  query: string
  /** What the window shows. */
  context?: { projectId?: string; taskId?: string }
}

export interface SearchResult {
  kind: SearchKind
  id: string
  projectId: string | null
  taskId: string | null
  title: string
  subtitle: string
  /** The lower, the better. */
  score: number
}
