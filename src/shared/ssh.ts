export type SshAuthType = 'password' | 'key' | 'agent'

/** A connection as entered in the window's form. */
export interface SshConnectionConfig {
  /** Missing or empty for a connection that is not saved yet. */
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

/** A saved connection without its secrets. */
export interface SshConnectionInfo extends Omit<SshConnectionConfig, 'password' | 'passphrase'> {
  id: string
  /** It needs a password, and none is stored. An import brings connections without their passwords. */
  lacksPassword?: true
}

/** "silent": connected, but the host has not answered for a while. */
export type ConnectionState = 'connected' | 'silent' | 'reconnecting' | 'connecting' | 'disconnected'

export type ConnectionTestResult = { debugLogs: string[] } & (
  | { success: true; /** Duration of the login in milliseconds. */ latency: number }
  | { success: false; error: string }
)

/** Whether a host has the programs that are needed to work there. */
export interface CoreDepsStatus {
  node: { status: 'ok' | 'outdated' | 'missing'; version?: string }
  git: { status: 'ok' | 'missing' }
}

/** The result of installing the agent that runs automations on a host. `output` has the steps, and what failed. */
export type InstalledAgent = { output: string } & ({ success: true; hostId: string } | { success: false })

/** A folder of an SSH host. */
export interface RemoteFolder {
  /** The full path, without "~". */
  path: string
  entries: RemoteDirEntry[]
}

export interface RemoteDirEntry {
  path: string
  name: string
  type: 'directory' | 'symlink' | 'file'
  size: number
  /** Milliseconds since 1970. */
  modifiedAt: number
}
