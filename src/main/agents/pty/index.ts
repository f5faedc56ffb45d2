import { events, onPageGone, outputBacklog, whenOutputDrained } from '../../core/events/index.ts'
import { PtySessionRegistry } from './session-registry.ts'

export { spawnLocalPty } from './local-pty-session.ts'

export { normalizeSignal } from './signals.ts'
export { DEFAULT_SIZE, type IPtySession, type TerminalSize } from './types.ts'
export { PtySessionRegistry }

export const ptySessionRegistry = new PtySessionRegistry({
  ...events,
  backlog: outputBacklog,
  whenDrained: whenOutputDrained,
  onPageGone,
})
