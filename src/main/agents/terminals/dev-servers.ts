import type { DevServer } from '#shared/terminals.ts'

/** The announced servers that still run, in the order in which they were found. */
const running = new Map<string, DevServer>()

const keyOf = ({ scopeId, terminalId }: Omit<DevServer, 'url'>) => `${scopeId}:${terminalId}`

export function rememberDevServer(server: DevServer): void {
  running.set(keyOf(server), server)
}

export function forgetDevServer(server: Omit<DevServer, 'url'>): void {
  running.delete(keyOf(server))
}

/** For a window that opened after the servers were announced. A scope is a task, or a workspace for its scripts. */
export function getDevServers(scopeIds: ReadonlySet<string>): DevServer[] {
  return [...running.values()].filter(({ scopeId }) => scopeIds.has(scopeId))
}
