import { showModal } from '../../core/modal-host/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'

/** From an open dialog, which then goes on. Without an id, a new connection is added. */
export function editSshConnection(onSaved: (connectionId: string) => void, connectionId?: string): void {
  const initialConfig = sshConnections.connections.find(({ id }) => id === connectionId)
  showModal('addSshConnModal', { initialConfig, onSuccess: onSaved })
}
