import type { Failure } from './result.ts'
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

/** Why an agent was not started in a stranger's folder. The person can start it anyway. */
export type AgentHeldBack = Failure<'held-back'>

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
