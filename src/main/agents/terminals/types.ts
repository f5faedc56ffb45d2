import type { TerminalRecord } from '#shared/terminals.ts'

import type { SessionOptions, SpawnCommand } from '../programs/index.ts'
import type { TerminalSize } from '../pty/index.ts'

export interface TerminalSpawnPolicy {
  /** Starts the program again when it ends, but only a few times. */
  respawnOnExit: boolean
  /** Keeps its last output for views that come later. */
  preserveBufferOnExit: boolean
  /** Tells the window of a development server that it starts. */
  watchDevServer: boolean
  /** Brings it back when it was lost with the connection to its host. */
  trackForRehydrate: boolean
}

export interface ScriptTerminal extends Partial<Omit<TerminalSpawnPolicy, 'trackForRehydrate'>> {
  terminal: TerminalRecord
  /** A line for the shell; without it the person's shell waits for input. */
  command?: string
  initialSize?: TerminalSize
}

/** The terminals of one live task, or of one workspace for its scripts, on this machine or on an SSH host. */
export interface ITerminalProvider {
  /** What the person's shell understands. */
  readonly shellSyntax: 'posix' | 'cmd'
  /** The person's shell, or another program in its place. Does nothing while it runs. */
  spawnTerminal(
    terminal: TerminalRecord,
    initialSize?: TerminalSize,
    command?: { command: string; args: string[] },
  ): Promise<void>
  spawnLifecycleScript(options: ScriptTerminal): Promise<void>
  /**
   * Whether the shell runs another program. Undefined where that is unknown: on Windows, and on an SSH host without
   * tmux.
   */
  isBusy(terminalId: string): Promise<boolean | undefined>
  killTerminal(terminalId: string): Promise<void>
  /** Ends all terminals, also those that tmux keeps. */
  destroyAll(): Promise<void>
  /** Ends the terminals. Programs inside tmux keep running, and the next start joins them. */
  detachAll(): Promise<void>
}

export interface TerminalProviderOptions extends SessionOptions {
  /** The task's id, or the workspace's for its scripts. */
  scopeId: string
}

/** One run of a terminal's program. */
export interface TerminalRun {
  terminal: TerminalRecord
  size: TerminalSize
  command?: SpawnCommand
  policy: TerminalSpawnPolicy
  /** How often it has been restarted automatically. */
  respawns: number
}
