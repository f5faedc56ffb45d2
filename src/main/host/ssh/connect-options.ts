import { readFile } from 'node:fs/promises'

import type { SshConnectionConfig } from '#shared/ssh.ts'

import type { Row } from '../../core/db/index.ts'
import type { SshConnectOptions } from './connect.ts'
import type { SshCredentialService } from './credentials.ts'
import { expandHome, findAgentSocket } from './ssh-config.ts'

/** The options for connection settings that are not saved yet. */
export async function buildConnectConfig(config: SshConnectionConfig): Promise<SshConnectOptions> {
  const { host, port, username, authType, privateKeyPath, passphrase } = config
  const base = { host, port, username, readyTimeout: 10_000 }
  if (authType === 'password') return { ...base, password: config.password }
  if (authType === 'agent') return { ...base, agent: await findAgentSocket(host) }
  if (!privateKeyPath) return base
  return { ...base, privateKey: await readFile(expandHome(privateKeyPath)), ...(passphrase && { passphrase }) }
}

/** The options for a saved connection. Build them for each attempt, so that a changed password is used. */
export async function buildConnectConfigFromRow(
  row: Row<'ssh_connections'>,
  credentials: Pick<SshCredentialService, 'getPassword' | 'getPassphrase'>,
): Promise<SshConnectOptions> {
  const base = {
    host: row.host,
    port: row.port,
    username: row.username,
    readyTimeout: 20_000,
    keepaliveInterval: 10_000,
    keepaliveCountMax: 18,
  }
  switch (row.auth_type) {
    case 'password': {
      const password = await credentials.getPassword(row.id)
      if (!password) throw new Error(`No password found for SSH connection '${row.name}' (id: ${row.id})`)
      return { ...base, password }
    }
    case 'key': {
      if (!row.private_key_path) throw new Error(`Private key path is required for SSH connection '${row.name}'`)
      const privateKey = await readFile(expandHome(row.private_key_path), 'utf8')
      const passphrase = await credentials.getPassphrase(row.id)
      return { ...base, privateKey, ...(passphrase && { passphrase }) }
    }
    case 'agent': {
      const agent = await findAgentSocket(row.host)
      if (!agent) {
        throw new Error(
          `SSH agent socket not found for connection '${row.name}'. Ensure the SSH agent is running or use key/password auth.`,
        )
      }
      return { ...base, agent }
    }
    default:
      throw new Error(`Unsupported SSH auth type: ${String(row.auth_type)}`)
  }
}
