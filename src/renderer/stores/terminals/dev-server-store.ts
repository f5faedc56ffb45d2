import { makeAutoObservable, observable, runInAction } from 'mobx'

import { hostPreviewEventChannel } from '#shared/events.ts'
import type { DevServer } from '#shared/terminals.ts'

import { events } from '../../core/rpc/index.ts'

/** All running servers, in the order in which they were reported. */
const running = observable.map<string, DevServer>({}, { deep: false })

const keyOf = ({ scopeId, terminalId }: Omit<DevServer, 'url'>) => `${scopeId}:${terminalId}`

/** Call this once, when the window starts. Each server is reported only once, perhaps before its task has loaded. */
export function followDevServers(): () => void {
  return events.on(hostPreviewEventChannel, event => {
    const { taskId: scopeId, terminalId } = event
    if (event.type === 'url') recallDevServers([{ scopeId, terminalId, url: event.url }])
    else runInAction(() => running.delete(keyOf({ scopeId, terminalId })))
  })
}

/** Adds the servers that the main process knew before the window started. */
export function recallDevServers(servers: DevServer[]): void {
  runInAction(() => {
    for (const server of servers) if (server.url && server.terminalId) running.set(keyOf(server), server)
  })
}

/** The development servers in a task's terminals and in the scripts of its folder. */
export class DevServerStore {
  readonly #scopeIds: ReadonlySet<string>

  constructor(taskId: string, workspaceId: string) {
    this.#scopeIds = new Set([taskId, workspaceId])
    makeAutoObservable(this)
  }

  /** One entry per terminal, so an address can occur twice. */
  get urls(): string[] {
    return [...running.values()].filter(({ scopeId }) => this.#scopeIds.has(scopeId)).map(({ url }) => url)
  }
}
