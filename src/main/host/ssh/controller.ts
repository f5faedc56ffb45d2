/*
 * Offers what can be done with SSH connections: saving, listing, connecting, testing a login,
 * preparing a host and browsing its folders. Settings are rows in the database, secrets go to the
 * credential service, and lasting connections belong to the manager. Connecting and browsing take
 * the id of a saved connection and go through the manager, while testing, probing and installing
 * take a whole config and open a temporary connection, with blank secrets filled in from the
 * store.
 */
import { randomUUID } from 'node:crypto'

import { errorMessage } from '#shared/error-message.ts'
import { createRPCController } from '#shared/rpc.ts'
import type {
  ConnectionState,
  ConnectionTestResult,
  CoreDepsStatus,
  RemoteFolder,
  SshConnectionConfig,
  SshConnectionInfo,
} from '#shared/ssh.ts'

import { all, db, first, run, transaction, type Row } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { buildConnectConfig } from './connect-options.ts'
import { connectSsh } from './connect.ts'
import type { SshConnectionManager } from './connection-manager.ts'
import type { SshCredentialService } from './credentials.ts'
import { installNode, probeCoreDeps, withHost } from './host-preparation.ts'
import { listRemoteFolder } from './list-folder.ts'

export function createSshController(connections: SshConnectionManager, credentials: SshCredentialService) {
  /** Adds stored secrets that were left blank, but only for the host and the user for which they were stored. */
  async function withStoredSecrets(config: SshConnectionConfig): Promise<SshConnectionConfig> {
    const saved = findConnection(config.id)
    if (!saved || !isSameLogin(saved, config)) return config
    // `||` and not `??`, because an empty string also counts as left blank.
    return {
      ...config,
      password: config.password || (await credentials.getPassword(saved.id)),
      passphrase: config.passphrase || (await credentials.getPassphrase(saved.id)),
    }
  }

  // Turns a row into what callers see. `lacksPassword` is there only when true, and it needs just
  // the existence of a password, so no secret is fetched for a list.
  const toInfo = (row: Row<'ssh_connections'>): SshConnectionInfo => ({
    id: row.id,
    name: row.name,
    host: row.host,
    port: row.port,
    username: row.username,
    authType: row.auth_type,
    privateKeyPath: row.private_key_path ?? undefined,
    useAgent: row.use_agent === 1,
    worktreesDir: row.metadata ? (JSON.parse(row.metadata) as { worktreesDir?: string }).worktreesDir : undefined,
    ...(row.auth_type === 'password' && !credentials.hasPassword(row.id) && { lacksPassword: true }),
  })

  return createRPCController({
    getConnections(): SshConnectionInfo[] {
      return all(db.selectFrom('ssh_connections').selectAll()).map(toInfo)
    },

    async saveConnection(config: SshConnectionConfig): Promise<SshConnectionInfo> {
      // The secrets are split off here, so that `saved` can be used for the row without them. An
      // empty id means a new connection.
      const { password, passphrase, ...saved } = { ...config, id: config.id || randomUUID() }
      const before = findConnection(saved.id)
      // Without this, a changed host or user would keep the old password and send it to the new
      // host at the next connect. Key logins may move without it, for example from port 2222 to
      // 22.
      if (before && saved.authType === 'password' && !password && !isSameLogin(before, saved)) {
        throw new Error('Enter the password again: the stored one belongs to another host or user.')
      }
      const values = {
        name: saved.name,
        host: saved.host,
        port: saved.port,
        username: saved.username,
        auth_type: saved.authType,
        private_key_path: saved.privateKeyPath ?? null,
        use_agent: saved.useAgent,
        metadata: JSON.stringify({ worktreesDir: saved.worktreesDir }),
      }
      // Encryption is asynchronous and the transaction is not, so it happens first. If it fails,
      // nothing has been written.
      const storeSecrets = await credentials.encryptCredentials(saved.id, { password, passphrase })
      // Stored together, so that neither the connection nor its secrets exist without the other.
      transaction(() => {
        assertNameIsFree(saved.id, saved.name)
        run(
          db
            .insertInto('ssh_connections')
            .values({ ...values, id: saved.id })
            .onConflict(row => row.column('id').doUpdateSet({ ...values, updated_at: new Date().toISOString() })),
        )
        storeSecrets()
      })
      // Comes after the transaction, so that a new attempt finds the new settings and secrets.
      // This also lets a host that refused the login be tried once more.
      connections.tryAgain(saved.id)
      return toInfo(findConnection(saved.id)!)
    },

    async deleteConnection(id: string): Promise<void> {
      // A connection in any other state than disconnected is ended first, while its row and
      // secrets still exist.
      if (connections.getConnectionState(id) !== 'disconnected') await connections.disconnect(id)
      await credentials.deleteAllCredentials(id)
      run(db.deleteFrom('ssh_connections').where('id', '=', id))
    },

    renameConnection(id: string, name: string): void {
      assertNameIsFree(id, name)
      const changes = { name, updated_at: new Date().toISOString() }
      const count = run(db.updateTable('ssh_connections').set(changes).where('id', '=', id))
      if (count === 0) throw new Error(`SSH connection ${id} not found`)
    },

    async connect(id: string): Promise<ConnectionState> {
      await connections.reconnect(id)
      return connections.getConnectionState(id)
    },
    /** Connects while the person looks at something on the host, without a request to connect. */
    reach: (id: string): Promise<void> => connections.reach(id),
    disconnect: (id: string): Promise<void> => connections.disconnect(id),
    getState: (id: string): 'connected' | 'disconnected' =>
      connections.isConnected(id) ? 'connected' : 'disconnected',
    getConnectionState: (): Record<string, ConnectionState> => connections.getAllConnectionStates(),

    async testConnection(config: SshConnectionConfig): Promise<ConnectionTestResult> {
      const debugLogs: string[] = []
      const start = Date.now()
      try {
        // Inside the `try`, so that a failure to prepare the options is also returned as a result,
        // with the log lines so far.
        const options = await buildConnectConfig(await withStoredSecrets(config))
        const client = await connectSsh({ ...options, debug: line => void debugLogs.push(line) })
        const latency = Date.now() - start
        // This connection is unknown to the manager, so it has to be closed here.
        client.end()
        telemetryService.capture('ssh_connection_attempted', { success: true })
        return { success: true, latency, debugLogs }
      } catch (error) {
        telemetryService.capture('ssh_connection_attempted', { success: false })
        return { success: false, error: errorMessage(error), debugLogs }
      }
    },

    async probeCoreDeps(config: SshConnectionConfig): Promise<CoreDepsStatus> {
      const options = await buildConnectConfig(await withStoredSecrets(config))
      // A host that cannot be reached looks like one without programs. The `catch` covers the
      // connection and the work on it; an error in building the options is thrown.
      return withHost(options, probeCoreDeps).catch(() => ({ node: { status: 'missing' }, git: { status: 'missing' } }))
    },

    async installCoreDeps(config: SshConnectionConfig): Promise<{ success: boolean; output: string }> {
      const options = await buildConnectConfig(await withStoredSecrets(config))
      return withHost(options, installNode).catch((error: Error) => ({ success: false, output: error.message }))
    },

    /** "~" stands for the home folder. */
    async listFiles({ connectionId, path }: { connectionId: string; path: string }): Promise<RemoteFolder> {
      return listRemoteFolder(await connections.connect(connectionId), path)
    },
  })
}

/**
 * An empty or absent id stands for a connection not saved yet, and skips the query.
 */
function findConnection(id: string | undefined): Row<'ssh_connections'> | undefined {
  return id ? first(db.selectFrom('ssh_connections').selectAll().where('id', '=', id)) : undefined
}

function isSameLogin(saved: Row<'ssh_connections'>, { host, port, username }: SshConnectionConfig): boolean {
  return saved.host === host && saved.port === port && saved.username === username
}

/**
 * Leaves out the connection itself, so one can be saved again under its own name.
 */
function assertNameIsFree(id: string, name: string): void {
  const other = first(db.selectFrom('ssh_connections').select('id').where('name', '=', name).where('id', '!=', id))
  if (other) throw new Error(`There is already an SSH connection named "${name}".`)
}
