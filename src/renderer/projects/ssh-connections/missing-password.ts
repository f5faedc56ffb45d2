import { sshConnections } from '../../core/ssh-connections/index.ts'
import { editSshConnection } from './edit-connection.ts'

/** Returns what to tell the person if the connection needs a password that this computer does not have. */
export function missingPasswordMessage(connectionId: string | null | undefined): string | undefined {
  const connection = sshConnections.connections.find(({ id }) => id === connectionId)
  return connection?.lacksPassword ? `The password for "${connection.name}" is not stored on this computer.` : undefined
}

/** The projects of the host open as soon as it is connected. */
export function enterPassword(connectionId: string): void {
  // A failure shows in the connection's state.
  editSshConnection(id => void sshConnections.connect(id).catch(() => {}), connectionId)
}
