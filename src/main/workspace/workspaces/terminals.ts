// Stands in the place of `agents/terminals` until that is there.
import type { TerminalRecord } from '../../../shared/terminals.ts'
import type { TerminalSize } from '../../agents/pty/index.ts'

export interface ITerminalProvider {
  spawnTerminal(terminal: TerminalRecord, initialSize?: TerminalSize): Promise<void>
  killTerminal(terminalId: string): Promise<void>
  destroyAll(): Promise<void>
  detachAll(): Promise<void>
}

interface LifecycleScript {
  type: string
  script: string
}

export interface LifecycleScriptService {
  prepareLifecycleScript(script: LifecycleScript): Promise<void>
  runLifecycleScript(script: LifecycleScript, options?: { exit?: boolean; waitForExit?: boolean }): Promise<void>
  prepareAndRunLifecycleScript(
    script: LifecycleScript,
    options?: { exit?: boolean; waitForExit?: boolean },
  ): Promise<void>
  dispose(): Promise<void>
}

function missing(): never {
  throw new Error('Terminals are still being built')
}
export const createTerminalProvider: (type: unknown, options: unknown) => ITerminalProvider = missing
export const createLifecycleScriptService: (options: unknown) => LifecycleScriptService = missing
