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
  readonly #isOnHost: boolean

  constructor(taskId: string, workspaceId: string, { isOnHost = false } = {}) {
    this.#scopeIds = new Set([taskId, workspaceId])
    this.#isOnHost = isOnHost
    makeAutoObservable(this)
  }

  /** The addresses that can be opened. Several terminals may have printed the same. */
  get urls(): string[] {
    return this.#isOnHost ? [] : this.#printed
  }

  /**
   * The addresses on an SSH host. On this machine they would lead to other servers, and nobody knows when a server on
   * the host has ended.
   */
  get urlsOnHost(): string[] {
    return this.#isOnHost ? this.#printed : []
  }

  get #printed(): string[] {
    const own = [...running.values()].filter(({ scopeId }) => this.#scopeIds.has(scopeId))
    return [...new Set(own.map(({ url }) => url))]
  }
}
