export type SshAuthType = 'password' | 'key' | 'agent'

/** A connection as the window's form gives it. */
export interface SshConnectionConfig {
  /** Absent or empty for one that is not saved yet. */
  id?: string
  /** Unique among the saved connections. */
  name: string
  host: string
  port: number
  username: string
  authType: SshAuthType
  privateKeyPath?: string
  useAgent: boolean
  password?: string
  passphrase?: string
  worktreesDir?: string
}

/** A saved connection as it is listed, without its secrets. */
export interface SshConnectionInfo extends Omit<SshConnectionConfig, 'password' | 'passphrase'> {
  id: string
}

export type ConnectionState = 'connected' | 'reconnecting' | 'connecting' | 'disconnected'

export type ConnectionTestResult = { debugLogs: string[] } & (
  | { success: true; /** Milliseconds until the login was done. */ latency: number }
  | { success: false; error: string }
)

/** What a host needs before work can start there. */
export interface CoreDepsStatus {
  node: { status: 'ok' | 'outdated' | 'missing'; version?: string }
  git: { status: 'ok' | 'missing' }
}

export interface RemoteDirEntry {
  path: string
  name: string
  type: 'directory' | 'symlink' | 'file'
  size: number
  /** Milliseconds since 1970. */
  modifiedAt: number
}
