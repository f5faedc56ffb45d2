/** "core" are the tools that the program itself works with. */
export type DependencyCategory = 'core' | 'agent'

/** What is known of one program on one machine. */
export interface DependencyState {
  /** An agent's id, or the tool's name. */
  id: string
  category: DependencyCategory
  status: 'available' | 'missing' | 'error'
  version: string | null
  path: string | null
  /** Milliseconds since 1970. */
  checkedAt: number
  /** Only with the status "error". */
  error?: string
}

export type InstallCommandError =
  | { type: 'pty-open-failed'; message: string }
  | { type: 'permission-denied' | 'command-failed'; exitCode?: number; output: string; message: string }

export type DependencyInstallError =
  | { type: 'unknown-dependency' | 'no-install-command' | 'not-detected-after-install'; id: string }
  | InstallCommandError
