/*
 * Offers the saved SSH connections in a list, followed by actions to add one or edit the chosen
 * one. The parent holds the chosen id and opens the dialogs through the callbacks. As an observer
 * it follows changes to the shared sshConnections store.
 */
import { Pencil, Plus } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { sshConnections } from '../../core/ssh-connections/index.ts'
import { ComboboxPopover, PickerButton } from '../../core/ui/index.ts'

interface SshConnectionSelectorProps {
  connectionId?: string
  onConnectionIdChange: (connectionId: string) => void
  onAddConnection: () => void
  /**
   * Without this callback the list has no edit action.
   */
  onEditConnection?: (connectionId: string) => void
}

/** Picks a saved SSH connection, or opens the dialog to add or change one. */
export const SshConnectionSelector = observer(
  ({ connectionId, onConnectionIdChange, onAddConnection, onEditConnection }: SshConnectionSelectorProps) => {
    const options = sshConnections.connections.map(({ id, name }) => ({ value: id, label: name }))
    // An id that is not among the saved connections gives null, and the button then asks to select
    // one.
    const selected = options.find(({ value }) => value === connectionId) ?? null
    const actions = [{ id: 'add', label: 'Add Connection', icon: Plus, onClick: onAddConnection }]
    // There is nothing to edit until a connection is chosen.
    if (connectionId && onEditConnection) {
      actions.push({
        id: 'edit',
        label: 'Edit Connection',
        icon: Pencil,
        onClick: () => onEditConnection(connectionId),
      })
    }
    return (
      <ComboboxPopover
        trigger={
          <PickerButton aria-label={`SSH Connection: ${selected?.label ?? 'none'}`}>
            {selected?.label ?? <span className="text-foreground-passive">Select or add a connection</span>}
          </PickerButton>
        }
        items={options}
        actions={actions}
        value={selected}
        onValueChange={({ value }) => onConnectionIdChange(value)}
      />
    )
  },
)
