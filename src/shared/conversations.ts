import type { TerminalSize } from './terminals.ts'

/** One agent session of a task. */
export interface Conversation {
  id: string
  title: string
  taskId: string
  projectId: string
  /** The agent's id. Conversations of earlier versions may have none. */
  providerId: string | null
  autoApprove?: boolean
  /** Relative to the task's folder. */
  cwd?: string
  /** The agent continues its previous session instead of starting a new one. */
  resume: boolean
  lastInteractedAt: string | null
  isInitialConversation: boolean
  automationId: string | null
}

export interface CreateConversationParams {
  id?: string
  projectId: string
  taskId: string
  title: string
  /** The agent's id. */
  provider: string
  autoApprove?: boolean
  cwd?: string
  isInitialConversation?: boolean
  automationId?: string | null
  initialSize?: TerminalSize
  initialPrompt?: string
}
