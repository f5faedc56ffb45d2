import { EventEmitter } from 'node:events'

import type { Client } from 'ssh2'

import type { SshConnectionEvent } from '#shared/events.ts'
import type { ConnectionState } from '#shared/ssh.ts'

import { db, first } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { SshClientProxy } from './client-proxy.ts'
import { buildConnectConfigFromRow } from './connect-options.ts'
import { connectSsh, type SshConnectOptions } from './connect.ts'
import type { SshCredentialService } from './credentials.ts'
import { classifyError, SshAuthError, SshConnectionError } from './errors.ts'
import { ASK_EVERY_MS, watchSilence } from './silence.ts'

/** The events for listeners in this process. The window gets the same events without the proxy. */
export type SshPoolEvent = { connectionId: string } & (
  | { type: 'connecting' | 'disconnected' | 'reconnect-failed' | 'silent' | 'answering' }
  | { type: 'connected' | 'reconnected'; proxy: SshClientProxy }
  | { type: 'error'; error: Error }
  | { type: 'reconnecting'; attempt: number; delayMs: number }
)

/** Short at first, for a brief interruption, and long enough in total for a host that restarts. */
const RECONNECT_DELAYS_MS = [1000, 2000, 5000, 10_000, 20_000]
const DISCONNECT_TIMEOUT_MS = 5000
/** Even a slow connection answers within this time. */
const SILENCE_MS = 3000

interface Connection {
  /** Never replaced, since callers keep it across disconnects. */
  readonly proxy: SshClientProxy
  /** Whether it is one of the program's connections: from the first attempt to `disconnect`. */
  isListed: boolean
  /** Whether a lost connection is opened again: not if it was closed on purpose or belongs to one task. */
  reconnects: boolean
  /** The host has not answered for a while. */
  isSilent?: boolean
  /** The host refused the last login. More attempts could lock the account. */
  isRefused?: boolean
  attempt?: { outcome: Promise<SshClientProxy>; cancellation: AbortController }
  retry?: { attempt: number; timer: NodeJS.Timeout }
  ending?: Promise<unknown>
}

/** The program's SSH connections, one for each host, shared by all who work there. */
export class SshConnectionManager extends EventEmitter<{ 'connection-event': [SshPoolEvent] }> {
  readonly #connections = new Map<string, Connection>()
  readonly #credentials: SshCredentialService
  readonly #announce: (event: SshConnectionEvent) => void
  readonly #askEveryMs: number

  constructor(
    credentials: SshCredentialService,
    announce: (event: SshConnectionEvent) => void,
    askEveryMs = ASK_EVERY_MS,
  ) {
    super()
    // Every task on a host adds a listener.
    this.setMaxListeners(0)
    this.#credentials = credentials
    this.#announce = announce
    this.#askEveryMs = askEveryMs
  }

  /** Returns the live connection of a saved host, and opens it where there is none. */
  async connect(id: string): Promise<SshClientProxy> {
    const connection = this.#get(id)
    connection.reconnects = true
    if (connection.proxy.isConnected && !connection.ending) return connection.proxy
    return (connection.attempt ?? this.#attempt(id, connection, () => this.#savedOptions(id))).outcome
  }

  /**
   * Connects because the person asks for it. Gives up a connection that does not answer, since it counts as lost only
   * after minutes. After a change of the network it never answers again.
   */
  async reconnect(id: string): Promise<void> {
    const connection = this.#connections.get(id)
    if (connection?.isSilent && connection.proxy.isConnected) {
      const { client } = connection.proxy
      const closed = new Promise<void>(resolve => client.once('close', () => resolve()))
      client.destroy()
      await closed
    }
    await this.connect(id)
  }

  /** Connects without a request of the person, but not to a host that refused the last login. */
  async reach(id: string): Promise<void> {
    if (!this.#connections.get(id)?.isRefused) await this.connect(id)
  }

  /** Call this when the address or the login was changed. A host that is away or refused the old one is tried at once. */
  tryAgain(id: string): void {
    const connection = this.#connections.get(id)
    if (!connection?.reconnects || connection.proxy.isConnected) return
    connection.isRefused = false
    // At an old address, it could go on for long.
    connection.attempt?.cancellation.abort(
      new SshConnectionError('The SSH connection was changed while it was opening'),
    )
    connection.attempt = undefined
    // The result shows in the connection's state.
    this.connect(id).catch(() => {})
  }

  /** Opens a connection that is not opened again when it is lost. The caller has to `disconnect` it. */
  async connectFromConfig(id: string, options: SshConnectOptions): Promise<SshClientProxy> {
    const connection = this.#get(id)
    connection.reconnects = false
    return (connection.attempt ?? this.#attempt(id, connection, async () => options)).outcome
  }

  getProxy(id: string): SshClientProxy | undefined {
    const connection = this.#connections.get(id)
    return connection?.isListed ? connection.proxy : undefined
  }

  isConnected(id: string): boolean {
    return this.getProxy(id)?.isConnected ?? false
  }

  getConnectionIds(): string[] {
    return [...this.#connections.keys()].filter(id => this.getProxy(id))
  }

  getConnectionState(id: string): ConnectionState {
    const connection = this.#connections.get(id)
    if (connection?.proxy.isConnected) return connection.isSilent ? 'silent' : 'connected'
    if (connection?.retry) return 'reconnecting'
    return connection?.attempt ? 'connecting' : 'disconnected'
  }

  getAllConnectionStates(): Record<string, ConnectionState> {
    return Object.fromEntries(this.getConnectionIds().map(id => [id, this.getConnectionState(id)]))
  }

  /** Calls `listener` each time a host is connected or reconnected. The returned function removes the listener. */
  onConnected(listener: (connectionId: string, proxy: SshClientProxy) => void): () => void {
    const onEvent = (event: SshPoolEvent) => {
      if ('proxy' in event) listener(event.connectionId, event.proxy)
    }
    this.on('connection-event', onEvent)
    return () => void this.off('connection-event', onEvent)
  }

  /** Closes the connection for good. Never fails. */
  async disconnect(id: string): Promise<void> {
    const connection = this.#connections.get(id)
    const state = this.getConnectionState(id)
    if (connection) {
      connection.reconnects = false
      connection.isListed = false
      this.#cancelReconnect(connection)
      // Callers that wait for the attempt get this error, and a `connect` right after this starts a new one.
      connection.attempt?.cancellation.abort(
        new SshConnectionError('The SSH connection was closed while it was opening'),
      )
      connection.attempt = undefined
    }
    if (!connection?.proxy.isConnected) {
      log.warn('SshConnectionManager: disconnect called for unknown/inactive connection', { connectionId: id })
      if (state !== 'disconnected') this.#emit({ type: 'disconnected', connectionId: id })
      return
    }
    log.info('SshConnectionManager: disconnecting', { connectionId: id })
    const ending = this.#end(connection.proxy)
    connection.ending = ending
    await ending
    if (connection.ending === ending) connection.ending = undefined
  }

  /**
   * Called before the program ends. Closes the connections to frozen hosts, since each command there would delay the
   * end.
   */
  async cutSilentHosts(patienceMs = SILENCE_MS): Promise<void> {
    const cut = async (connection: Connection) => {
      connection.reconnects = false
      await connection.proxy.cutIfSilent(patienceMs)
    }
    await Promise.all([...this.#connections.values()].map(cut))
  }

  async disconnectAll(): Promise<void> {
    const ids = this.getConnectionIds()
    log.info('SshConnectionManager: disconnecting all connections', { count: ids.length })
    await Promise.all(ids.map(id => this.disconnect(id)))
  }

  #get(id: string): Connection {
    const connection = this.#connections.get(id) ?? { proxy: new SshClientProxy(), isListed: false, reconnects: true }
    this.#connections.set(id, connection)
    return connection
  }

  async #savedOptions(id: string): Promise<SshConnectOptions> {
    const row = first(db.selectFrom('ssh_connections').selectAll().where('id', '=', id))
    if (!row) throw new SshConnectionError(`SSH connection '${id}' not found`)
    return buildConnectConfigFromRow(row, this.#credentials)
  }

  /** Stores the attempt before anything is awaited, so that callers in the meantime share it. */
  #attempt(
    id: string,
    connection: Connection,
    getOptions: () => Promise<SshConnectOptions>,
  ): NonNullable<Connection['attempt']> {
    const cancellation = new AbortController()
    const open = async () => {
      await connection.ending
      return this.#open(id, connection, getOptions, cancellation.signal)
    }
    const attempt = {
      cancellation,
      outcome: open().finally(() => {
        if (connection.attempt === attempt) connection.attempt = undefined
      }),
    }
    connection.attempt = attempt
    return attempt
  }

  async #open(
    id: string,
    connection: Connection,
    getOptions: () => Promise<SshConnectOptions>,
    signal: AbortSignal,
  ): Promise<SshClientProxy> {
    const { proxy } = connection
    const options = await getOptions()
    signal.throwIfAborted()
    log.info('SshConnectionManager: creating connection', {
      connectionId: id,
      host: options.host,
      username: options.username,
    })
    connection.isListed = true
    this.#emit({ type: 'connecting', connectionId: id })
    const onError = (error: Error) => {
      log.error('SshConnectionManager: connection error', { connectionId: id, error: error.message })
      this.#emit({ type: 'error', connectionId: id, error })
    }
    const onClose = (closed: Client) => this.#onClose(id, connection, closed)
    const client = await connectSsh(options, { signal, onError, onClose }).catch((error: Error) => {
      if (signal.aborted) throw error
      onError(error)
      const reason = classifyError(error)
      connection.isRefused = reason instanceof SshAuthError
      throw reason
    })
    connection.isRefused = false
    if (signal.aborted) {
      client.end()
      throw signal.reason
    }
    log.info('SshConnectionManager: connection ready', { connectionId: id })
    if (proxy.isConnected) proxy.client.end()
    // Uses the same options, since the saved settings may name another host by then.
    proxy.update(client, () => connectSsh(options))
    connection.isSilent = false
    watchSilence(client, this.#askEveryMs, isSilent => {
      if (!proxy.isConnected || proxy.client !== client) return
      connection.isSilent = isSilent
      this.#emit({ type: isSilent ? 'silent' : 'answering', connectionId: id })
    })
    // Early, since nearly all work on the host needs both.
    void proxy.getRemoteShellProfile()
    proxy.getSftp().catch(() => {})
    const type = connection.retry ? 'reconnected' : 'connected'
    this.#cancelReconnect(connection)
    this.#emit({ type, connectionId: id, proxy })
    return proxy
  }

  #onClose(id: string, connection: Connection, client: Client): void {
    log.info('SshConnectionManager: connection closed', { connectionId: id })
    const { proxy } = connection
    if (!proxy.isConnected || proxy.client !== client) return
    proxy.invalidate()
    this.#emit({ type: 'disconnected', connectionId: id })
    // A `connect` that came while the connection was ending opens the next one itself.
    if (connection.reconnects && !connection.ending) this.#scheduleReconnect(id, connection)
  }

  #scheduleReconnect(id: string, connection: Connection): void {
    const attempt = (connection.retry?.attempt ?? 0) + 1
    const delayMs = RECONNECT_DELAYS_MS[attempt - 1]
    if (delayMs === undefined) {
      log.error('SshConnectionManager: max reconnect attempts reached', { connectionId: id })
      this.#giveUp(id, connection)
      return
    }
    log.info('SshConnectionManager: scheduling reconnect', { connectionId: id, attempt, delayMs })
    this.#emit({ type: 'reconnecting', connectionId: id, attempt, delayMs })
    connection.retry = { attempt, timer: setTimeout(() => void this.#reconnect(id, connection), delayMs) }
  }

  async #reconnect(id: string, connection: Connection): Promise<void> {
    const { retry } = connection
    try {
      await this.connect(id)
    } catch (error) {
      // The connection was closed on purpose meanwhile, and perhaps opened again.
      if (connection.retry !== retry) return
      if (error instanceof SshAuthError) {
        log.error('SshConnectionManager: reconnect stopped — auth failure', { connectionId: id })
        this.#giveUp(id, connection)
      } else {
        this.#scheduleReconnect(id, connection)
      }
    }
  }

  #giveUp(id: string, connection: Connection): void {
    this.#cancelReconnect(connection)
    this.#emit({ type: 'reconnect-failed', connectionId: id })
  }

  #cancelReconnect(connection: Connection): void {
    clearTimeout(connection.retry?.timer)
    connection.retry = undefined
  }

  #end(proxy: SshClientProxy): Promise<void> {
    const { client } = proxy
    return new Promise(resolve => {
      const timer = setTimeout(() => {
        log.warn('SshConnectionManager: disconnect timed out, forcing close')
        proxy.invalidate()
        client.destroy()
        resolve()
      }, DISCONNECT_TIMEOUT_MS)
      client.once('close', () => {
        clearTimeout(timer)
        resolve()
      })
      client.end()
    })
  }

  #emit(event: SshPoolEvent): void {
    this.emit('connection-event', event)
    if (event.type === 'error') {
      this.#announce({ type: 'error', connectionId: event.connectionId, errorMessage: event.error.message })
    } else if ('proxy' in event) {
      this.#announce({ type: event.type, connectionId: event.connectionId })
    } else {
      this.#announce(event)
    }
  }
}
