export { SshClientProxy } from './client-proxy.ts'
export { SshConnectionManager, type SshPoolEvent } from './connection-manager.ts'
export type { SshConnectOptions } from './connect.ts'
export { SshAuthError, SshConnectionError, SshTimeoutError } from './errors.ts'
export { RemoteCommandTimeoutError, type RemoteResult, type RemoteRunOptions } from './remote-command.ts'
export {
  buildRemoteShellCommand,
  FALLBACK_REMOTE_SHELL_PROFILE,
  quoteShellArg,
  type RemoteCommand,
  type RemoteShellProfile,
} from './remote-shell.ts'
