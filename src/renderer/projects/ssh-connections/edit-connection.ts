import { showModal } from '../../core/modal-host/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'

/** Opens the dialog to change a connection, or to add one if there is no id. An open dialog continues afterwards. */
export function editSshConnection(onSaved: (connectionId: string) => void, connectionId?: string): void {
  const initialConfig = sshConnections.connections.find(({ id }) => id === connectionId)
  showModal('addSshConnModal', { initialConfig, onSuccess: onSaved })
}
