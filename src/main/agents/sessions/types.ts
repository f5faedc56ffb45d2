import type { Conversation } from '#shared/conversations.ts'

import type { IExecutionContext } from '../../host/exec/index.ts'
import type { WriteOwnFiles } from '../hook-config/index.ts'
import type { TerminalSize } from '../pty/index.ts'

/** Runs the agents of one live task, on this machine or on an SSH host. */
export interface IConversationProvider {
  /** Does nothing while the conversation's agent runs. */
  startSession(
    conversation: Conversation,
    initialSize?: TerminalSize,
    isResuming?: boolean,
    initialPrompt?: string,
  ): Promise<void>
  stopSession(conversationId: string): Promise<void>
  /** Ends all agents, also those that tmux keeps. */
  destroyAll(): Promise<void>
  /** Ends the terminals. Agents inside tmux keep running, and the next start joins them. */
  detachAll(): Promise<void>
}

/** Where and how a task's programs run. */
export interface SessionOptions {
  projectId: string
  /** The task's working folder, on its host. */
  taskPath: string
  tmux?: boolean
  shellSetup?: string
  ctx: IExecutionContext
  taskEnvVars?: Record<string, string>
}

export interface ConversationProviderOptions extends SessionOptions {
  taskId: string
  /** Writes files that do not count as work, so that a folder with only such files is deleted with its task. */
  writeOwnFiles?: WriteOwnFiles
  /** Whether the folder's branch has settings that make agents run commands. */
  bringsAgentSettings?: () => Promise<boolean>
}
