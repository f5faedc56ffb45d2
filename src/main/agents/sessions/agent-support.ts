import type { EventEmitter } from '../../../shared/event-emitter.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import type { SshClientProxy } from '../../host/ssh/index.ts'
import type { IPtySession, PtySessionRegistry } from '../pty/index.ts'

export interface AgentSessionIdentity {
  providerId: string
  projectId: string
  taskId: string
  conversationId: string
}

/** What other capabilities do for agents before and while they run. */
export interface AgentSupport {
  registry: PtySessionRegistry
  events: Pick<EventEmitter, 'emit'>
  /** Where agents report what they are doing; port 0 while nobody listens. */
  hookServer(): { port: number; token: string }
  /** Spares the person the agent's question whether it may work in the folder. */
  trustLocalFolder(providerId: string, folder: string): Promise<void>
  trustRemoteFolder(providerId: string, folder: string, ctx: IExecutionContext, proxy: SshClientProxy): Promise<void>
  /** Makes the agents of a folder report. Its answer says whether that agent will. */
  hookConfigWriter(
    folder: string,
    ctx: IExecutionContext,
  ): { writeForProvider(providerId: string, options: { writeGitIgnoreEntries: boolean }): Promise<boolean> }
  writeProjectMcp(folder: string, projectId: string): Promise<void>
  writeProjectSkills(folder: string, projectId: string): Promise<void>
  /** Reads an agent's state from what it prints. */
  classifyOutput(session: IPtySession, identity: AgentSessionIdentity): void
  /** Calls once when the connection is back, unless the answer is called before. */
  whenReconnected(proxy: SshClientProxy, callback: () => void): () => void
}
