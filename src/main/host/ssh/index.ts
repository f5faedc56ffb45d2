import { sshConnectionEventChannel } from '#shared/events.ts'

import { events } from '../../core/events/index.ts'
import { encryptedAppSecretsStore } from '../../core/secrets/index.ts'
import { SshConnectionManager } from './connection-manager.ts'
import { createSshController } from './controller.ts'
import { SshCredentialService } from './credentials.ts'

export const sshCredentialService = new SshCredentialService(encryptedAppSecretsStore)
export const sshConnectionManager = new SshConnectionManager(sshCredentialService, event =>
  events.emit(sshConnectionEventChannel, event),
)
export const sshController = createSshController(sshConnectionManager, sshCredentialService)

export { SshClientProxy } from './client-proxy.ts'
export { buildConnectConfig } from './connect-options.ts'
export type { SshConnectOptions } from './connect.ts'
export { SshConnectionError } from './errors.ts'
export { withHost } from './host-preparation.ts'

export { RemoteCommandOutputError, RemoteCommandTimeoutError } from './remote-command.ts'
export { quoteShellArg, type RemoteShellProfile } from './remote-shell.ts'
