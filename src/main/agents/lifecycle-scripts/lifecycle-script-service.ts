import { makePtySessionId } from '#shared/pty-session-id.ts'
import { createScriptTerminalId } from '#shared/script-terminal-id.ts'

import { log } from '../../core/log/index.ts'
import { ptySessionRegistry, type TerminalSize } from '../pty/index.ts'
import type { ITerminalProvider } from '../terminals/index.ts'
import { typedLine } from './typed-line.ts'

export interface LifecycleScript {
  /** "setup", "run", "teardown" or a custom script's name. */
  type: string
  script: string
}

interface PrepareOptions {
  initialSize?: TerminalSize
}

interface RunOptions extends PrepareOptions {
  /** Ends the shell after the script. */
  exit?: boolean
  /** Waits for the end of the shell. */
  waitForExit?: boolean
}

/** How long a shell that is just starting may take to run the text that was typed into it. */
const START_MS = 1000

interface Options {
  projectId: string
  workspaceId: string
  terminals: ITerminalProvider
}

/** The scripts of one workspace. Each has a terminal with a waiting shell, and runs when its text is typed there. */
export class LifecycleScriptService {
  readonly #options: Options
  readonly #registry: Pick<typeof ptySessionRegistry, 'get' | 'getActivity'>
  /** When each terminal's script was last typed. Removed when the shell ends. */
  readonly #typed = new Map<string, { at: number; exit: boolean }>()
  /** The size of each terminal's last shell, which the next one gets too. */
  readonly #sizes = new Map<string, TerminalSize>()
  #isDisposed = false

  constructor(options: Options, registry = ptySessionRegistry) {
    this.#options = options
    this.#registry = registry
  }

  async resolveIds({ type, script }: LifecycleScript): Promise<{ terminalId: string; sessionId: string }> {
    const { projectId, workspaceId } = this.#options
    const terminalId = await createScriptTerminalId({ projectId, scopeId: workspaceId, type, script })
    return { terminalId, sessionId: makePtySessionId(projectId, workspaceId, terminalId) }
  }

  /** Opens the script's terminal, unless it is open. */
  async prepareLifecycleScript(script: LifecycleScript, { initialSize }: PrepareOptions = {}): Promise<void> {
    const { projectId, workspaceId, terminals } = this.#options
    const { terminalId: id } = await this.resolveIds(script)
    if (this.#isDisposed) return
    await terminals.spawnLifecycleScript({
      terminal: { id, projectId, taskId: workspaceId, name: script.type, ssh: false },
      initialSize: initialSize ?? this.#sizes.get(id),
      watchDevServer: script.type === 'run',
    })
  }

  /**
   * The terminals whose script is running. Where that is unknown, as on SSH hosts, a script that ends its shell counts as
   * running until then, or until the person interrupts it. Its shell then stays.
   */
  async getRunningTerminals(): Promise<string[]> {
    const typed = [...this.#typed]
    const running = await Promise.all(
      typed.map(async ([id, { at, exit }]) => (await this.#isRunning(id)) ?? (exit && !this.#wasInterrupted(id, at))),
    )
    return typed.filter((_, index) => running[index]).map(([id]) => id)
  }

  /** With `exit`, a script that is still running is not typed again. */
  async runLifecycleScript(
    script: LifecycleScript,
    { waitForExit = false, exit = false, initialSize }: RunOptions = {},
  ): Promise<void> {
    const { workspaceId, terminals } = this.#options
    const { terminalId, sessionId } = await this.resolveIds(script)
    const isRunning = exit && (await this.#isRunning(terminalId)) === true
    if (!this.#registry.get(sessionId)) await this.prepareLifecycleScript(script, { initialSize })
    const session = this.#registry.get(sessionId)
    if (!session) {
      throw new Error(`Lifecycle script session unavailable for ${script.type} in workspace ${workspaceId}`)
    }
    if (!isRunning) {
      // The same shell may run a script several times, but its end is needed only once.
      if (!this.#typed.has(terminalId)) session.onExit(() => this.#typed.delete(terminalId))
      this.#typed.set(terminalId, { at: performance.now(), exit })
      session.write(typedLine(script.script, { exit, syntax: terminals.shellSyntax }))
    }
    const ended = () => new Promise<void>(resolve => session.onExit(() => resolve()))
    if (waitForExit) await ended()
    else if (exit && !isRunning) {
      void ended().then(() => {
        this.#sizes.set(terminalId, session.size)
        return this.#prepareNextRun(script)
      })
    }
  }

  async #isRunning(terminalId: string): Promise<boolean | undefined> {
    const typed = this.#typed.get(terminalId)
    if (!typed) return false
    return performance.now() - typed.at < START_MS || this.#options.terminals.isBusy(terminalId)
  }

  #wasInterrupted(terminalId: string, since: number): boolean {
    const { projectId, workspaceId } = this.#options
    const activity = this.#registry.getActivity(makePtySessionId(projectId, workspaceId, terminalId))
    return activity.some(({ interruptedAt }) => interruptedAt > since)
  }

  /** Opens a new shell for the next run. Nobody waits for this, so a failure is only logged. */
  async #prepareNextRun(script: LifecycleScript): Promise<void> {
    try {
      await this.prepareLifecycleScript(script)
    } catch (error) {
      const { workspaceId } = this.#options
      log.warn('LifecycleScriptService: failed to open a terminal', { workspaceId, error: String(error) })
    }
  }

  async prepareAndRunLifecycleScript(script: LifecycleScript, options: RunOptions = {}): Promise<void> {
    await this.prepareLifecycleScript(script, options)
    await this.runLifecycleScript(script, options)
  }

  /** Ends all script terminals. */
  async dispose(): Promise<void> {
    this.#isDisposed = true
    await this.#options.terminals.destroyAll()
  }
}
