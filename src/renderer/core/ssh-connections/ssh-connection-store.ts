import { makeAutoObservable, runInAction } from 'mobx'

import { sshConnectionEventChannel, type SshConnectionEvent } from '#shared/events.ts'
import type {
  ConnectionState,
  ConnectionTestResult,
  CoreDepsStatus,
  InstalledAgent,
  SshConnectionConfig,
  SshConnectionInfo,
} from '#shared/ssh.ts'

import { Resource } from '../resource/index.ts'
import { events, rpc } from '../rpc/index.ts'

export type SshConnectionState = ConnectionState | 'error'

const STATE_AFTER: Record<SshConnectionEvent['type'], SshConnectionState> = {
  connecting: 'connecting',
  connected: 'connected',
  reconnected: 'connected',
  silent: 'silent',
  answering: 'connected',
  reconnecting: 'reconnecting',
  'reconnect-failed': 'disconnected',
  disconnected: 'disconnected',
  error: 'error',
}

/** The saved SSH connections and their states. */
export class SshConnectionStore {
  readonly connectionsResource = new Resource<SshConnectionInfo[]>(() => rpc.ssh.getConnections())
  readonly connectionStatesResource = new Resource<Record<string, SshConnectionState>>(async () => {
    const states = await rpc.ssh.getConnectionState()
    for (const [id, state] of Object.entries(states)) if (state === 'connected') this.#onConnectionReady(id)
    return states
  }, [
    {
      kind: 'event',
      subscribe: handler => events.on(sshConnectionEventChannel, handler),
      onEvent: ({ connectionId, type }: SshConnectionEvent, { data, set }) => {
        const state = STATE_AFTER[type]
        set({ ...data, [connectionId]: state })
        if (state === 'connected' && type !== 'answering') this.#onConnectionReady(connectionId)
      },
    },
  ])
  pendingMutations = 0
  readonly #onConnectionReady: (connectionId: string) => void
  #isStarted = false

  /** `onConnectionReady` is called whenever a host is connected or reconnected. */
  constructor(onConnectionReady: (connectionId: string) => void) {
    this.#onConnectionReady = onConnectionReady
    makeAutoObservable(this, { connectionsResource: false, connectionStatesResource: false, stateFor: false })
  }

  get connections(): SshConnectionInfo[] {
    return this.connectionsResource.data ?? []
  }

  get connectionStates(): Record<string, SshConnectionState> {
    return this.connectionStatesResource.data ?? {}
  }

  get isLoading(): boolean {
    return this.connectionsResource.loading || this.connectionStatesResource.loading || this.pendingMutations > 0
  }

  start(): void {
    if (this.#isStarted) return
    this.#isStarted = true
    this.connectionStatesResource.start()
    void this.connectionsResource.load()
  }

  dispose(): void {
    this.#isStarted = false
    this.connectionsResource.dispose()
    this.connectionStatesResource.dispose()
  }

  stateFor(connectionId: string): SshConnectionState {
    return this.connectionStates[connectionId] ?? 'disconnected'
  }

  /** Call this when the person asks for it. It ends the programs that run over a connection which does not answer. */
  async connect(connectionId: string): Promise<void> {
    if (this.#isAway(connectionId) || this.stateFor(connectionId) === 'silent') await rpc.ssh.connect(connectionId)
  }

  /** Connects in the background, without a request by the person. Errors only show in the connection's state. */
  async reach(connectionId: string): Promise<void> {
    if (this.#isAway(connectionId)) await rpc.ssh.reach(connectionId).catch(() => {})
  }

  async saveConnection(config: SshConnectionConfig): Promise<SshConnectionInfo> {
    const saved = await this.#mutate(rpc.ssh.saveConnection(config))
    const isKnown = this.connections.some(({ id }) => id === saved.id)
    this.connectionsResource.setValue(
      isKnown ? this.connections.map(each => (each.id === saved.id ? saved : each)) : [...this.connections, saved],
    )
    return saved
  }

  async renameConnection(id: string, name: string): Promise<void> {
    await this.#mutate(rpc.ssh.renameConnection(id, name))
    this.connectionsResource.setValue(this.connections.map(each => (each.id === id ? { ...each, name } : each)))
  }

  async deleteConnection(id: string): Promise<void> {
    await this.#mutate(rpc.ssh.deleteConnection(id))
    this.connectionsResource.setValue(this.connections.filter(each => each.id !== id))
    const { [id]: _, ...states } = this.connectionStates
    this.connectionStatesResource.setValue(states)
  }

  testConnection(config: SshConnectionConfig): Promise<ConnectionTestResult> {
    return rpc.ssh.testConnection(config)
  }

  probeCoreDeps(config: SshConnectionConfig): Promise<CoreDepsStatus> {
    return rpc.ssh.probeCoreDeps(config)
  }

  installCoreDeps(config: SshConnectionConfig): Promise<{ success: boolean; output: string }> {
    return rpc.ssh.installCoreDeps(config)
  }

  /** Whether new hosts get an agent that runs automations there. */
  offersAgent(): Promise<boolean> {
    return rpc.ssh.offersAgent()
  }

  installAgent(config: SshConnectionConfig, connectionId: string): Promise<InstalledAgent> {
    return rpc.ssh.installAgent(config, connectionId)
  }

  #isAway(connectionId: string): boolean {
    return ['disconnected', 'error'].includes(this.stateFor(connectionId))
  }

  async #mutate<T>(request: Promise<T>): Promise<T> {
    const count = (step: 1 | -1) => runInAction(() => void (this.pendingMutations += step))
    count(1)
    try {
      return await request
    } finally {
      count(-1)
    }
  }
}
