import type { IExecutionContext } from '../../host/exec/index.ts'
import type { SshClientProxy } from '../../host/ssh/index.ts'

/** Where and how a task's programs run. */
export interface SessionOptions {
  projectId: string
  /** The task's working folder, on its host. */
  taskPath: string
  tmux?: boolean
  shellSetup?: string
  ctx: IExecutionContext
  taskEnvVars?: Record<string, string>
  /**
   * Whether the folder is a stranger's, and the person has not allowed the project's commands to run there, nor given it
   * their files. The person can also allow a single agent, by its conversation, to start as it does elsewhere. Asked at
   * each start of a program.
   */
  isHeldBack?: (conversationId?: string) => boolean
}

/** Shared settings may ask for tmux on Windows too. It does not exist there, so nothing outlives this program. */
export function withPossibleTmux<T extends SessionOptions>(options: T, platform = process.platform): T {
  return platform === 'win32' ? { ...options, tmux: false } : options
}

/** The line that comes before a program that is started now. */
export function findShellSetup({ shellSetup, isHeldBack }: SessionOptions): string | undefined {
  return isHeldBack?.() ? undefined : shellSetup
}

/** The host on which a task's programs run. */
export interface SshHost {
  proxy: SshClientProxy
  connectionId: string
}
