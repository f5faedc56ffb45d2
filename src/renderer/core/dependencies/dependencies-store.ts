import { makeAutoObservable, runInAction } from 'mobx'

import type { DependencyInstallError, DependencyState } from '#shared/dependencies.ts'
import type { EventData } from '#shared/event-emitter.ts'
import { dependencyStatusUpdatedChannel } from '#shared/events.ts'
import type { Result } from '#shared/result.ts'

import { log } from '../log/index.ts'
import { Resource } from '../resource/index.ts'
import { events, rpc } from '../rpc/index.ts'

/** Keyed by the dependency's id. */
type Statuses = Record<string, DependencyState>

async function probeAgents(connectionId?: string): Promise<Statuses> {
  await rpc.dependencies.probeCategory('agent', connectionId)
  return rpc.dependencies.getAll(connectionId)
}

const installKey = (id: string, connectionId = 'local') => `${connectionId}:${id}`

const availableIds = (statuses: DependencyState[]) =>
  statuses.filter(({ status }) => status === 'available').map(({ id }) => id)

/**
 * Which agents and tools are installed, on this machine and on each SSH host. Without a connection id, methods refer to
 * this machine.
 */
export class DependenciesStore {
  readonly local = new Resource<Statuses>(
    () => rpc.dependencies.getAll(),
    [
      {
        kind: 'event',
        subscribe: handler => events.on(dependencyStatusUpdatedChannel, handler),
        onEvent: ({ id, state, connectionId }: EventData<typeof dependencyStatusUpdatedChannel>) => {
          const statuses = this.#of(connectionId)
          statuses.setValue({ ...statuses.data, [id]: state })
        },
      },
    ],
  )
  readonly installing = new Set<string>()
  readonly #remote = new Map<string, Resource<Statuses>>()
  readonly #installs = new Map<string, Promise<Result<DependencyState, DependencyInstallError>>>()

  constructor() {
    makeAutoObservable(this, { local: false, getRemote: false, remoteInstalledAgents: false, isInstalling: false })
  }

  get allStatuses(): Statuses {
    return this.local.data ?? {}
  }

  get agentStatuses(): DependencyState[] {
    return Object.values(this.allStatuses).filter(({ category }) => category === 'agent')
  }

  get localInstalledAgents(): string[] {
    return availableIds(this.agentStatuses)
  }

  start(): void {
    this.local.start()
    window.addEventListener('focus', this.#lookForFirstAgent)
  }

  /** People without an agent install one elsewhere, and then come back to the window. */
  readonly #lookForFirstAgent = () => {
    if (this.local.data && this.localInstalledAgents.length === 0) {
      this.refreshAgents().catch((error: unknown) => log.warn('Failed to detect agents:', error))
    }
  }

  /** The dependencies of an SSH host. They are loaded when they are first observed. */
  getRemote(connectionId: string): Resource<Statuses> {
    const known = this.#remote.get(connectionId)
    if (known) return known
    const statuses = new Resource(() => probeAgents(connectionId), [{ kind: 'demand' }])
    this.#remote.set(connectionId, statuses)
    return statuses
  }

  remoteInstalledAgents(connectionId: string): string[] {
    return availableIds(Object.values(this.getRemote(connectionId).data ?? {}))
  }

  isInstalling(id: string, connectionId?: string): boolean {
    return this.installing.has(installKey(id, connectionId))
  }

  /** A second call for the same program on the same machine returns the running installation. */
  install(id: string, connectionId?: string): Promise<Result<DependencyState, DependencyInstallError>> {
    const key = installKey(id, connectionId)
    const running = this.#installs.get(key)
    if (running) return running
    const install = this.#install(id, connectionId).finally(() =>
      runInAction(() => {
        this.#installs.delete(key)
        this.installing.delete(key)
      }),
    )
    this.#installs.set(key, install)
    this.installing.add(key)
    return install
  }

  /** Searches for all programs on this machine again. */
  async probeAll(): Promise<void> {
    await rpc.dependencies.probeAll()
    await this.local.load()
  }

  /** Searches for the agents again. */
  async refreshAgents(connectionId?: string): Promise<void> {
    this.#of(connectionId).setValue(await probeAgents(connectionId))
  }

  dispose(): void {
    window.removeEventListener('focus', this.#lookForFirstAgent)
    this.local.dispose()
    for (const statuses of this.#remote.values()) statuses.dispose()
    this.#remote.clear()
  }

  #of(connectionId?: string): Resource<Statuses> {
    return connectionId ? this.getRemote(connectionId) : this.local
  }

  async #install(id: string, connectionId?: string) {
    const result = await rpc.dependencies.install(id, connectionId)
    if (result.success) {
      await this.refreshAgents(connectionId).catch((error: unknown) => log.warn('Failed to detect agents:', error))
    }
    return result
  }
}
