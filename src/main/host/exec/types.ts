export interface ExecOptions {
  /** Milliseconds after which the command is ended and the call fails; none means no limit. */
  timeout?: number
  /** Bytes of output that are accepted; beyond it the command is ended and the call fails. */
  maxBuffer?: number
  signal?: AbortSignal
  /** Added to the environment that the command would otherwise get. */
  env?: Record<string, string>
  /** For output that is no text: each byte becomes one character. Only on this machine. */
  encoding?: 'latin1'
  /**
   * What a git command may run of the person's own programs, if less than the context allows: "filters" but no hooks, or
   * "nothing" at all.
   */
  gitRuns?: 'filters' | 'nothing'
}

export interface ExecResult {
  stdout: string
  stderr: string
}

/** Where the commands of a project run: on this machine or on an SSH host. Callers cannot tell which. */
export interface IExecutionContext {
  /** Working folder of every command. */
  readonly root?: string
  /** Commands run on this machine, so callers may also start programs or read files under `root` directly. */
  readonly supportsLocalSpawn: boolean
  exec(command: string, args?: string[], options?: ExecOptions): Promise<ExecResult>
  /**
   * Passes the output to `onChunk` as it arrives. Returning `false` ends the command, which then counts as successful.
   */
  execStreaming(
    command: string,
    args: string[],
    onChunk: (chunk: string) => boolean | void,
    options?: { signal?: AbortSignal },
  ): Promise<void>
  /** Cancels every command that still runs. */
  dispose(): void
}

export class ExecError extends Error {
  override readonly name = 'ExecError'
  readonly stdout: string
  readonly stderr: string
  /** The exit status, or the system's error name when the program could not be started. Local commands only. */
  readonly code?: number | string
  /** Whether the context ended the command, because it ran too long or printed too much. */
  readonly killed: boolean

  constructor(
    message: string,
    details: { stdout?: string; stderr?: string; code?: number | string; killed?: boolean },
  ) {
    super(message)
    this.stdout = details.stdout ?? ''
    this.stderr = details.stderr ?? ''
    this.code = details.code
    this.killed = details.killed ?? false
  }
}
