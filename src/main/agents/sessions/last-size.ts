import type { TerminalSize } from '#shared/terminals.ts'

import { BackgroundWrites } from '../../core/background-writes/index.ts'
import { KV } from '../../core/kv/index.ts'
import { DEFAULT_SIZE } from '../pty/index.ts'

const store = new KV<{ size: TerminalSize }>('agent-terminals')
const writes = new BackgroundWrites<TerminalSize>((_, size) => store.setOrThrow('size', size))

/**
 * The size that the window last gave to an agent's terminal. An agent that is started before a pane shows it begins with
 * this size, since what it prints first would stay broken for another one.
 */
export const lastAgentSize = {
  get: (): TerminalSize => writes.waiting.get('size') ?? store.get('size') ?? DEFAULT_SIZE,

  set({ cols, rows }: TerminalSize): void {
    const last = lastAgentSize.get()
    if (cols !== last.cols || rows !== last.rows) writes.set('size', { cols, rows })
  },
}
