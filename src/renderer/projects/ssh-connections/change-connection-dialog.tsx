import { observer } from 'mobx-react-lite'
import { useState } from 'react'

import { useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldError,
  FieldTitle,
} from '../../core/ui/index.ts'
import { appState, getProjectStore } from '../../stores/app-state/index.ts'
import { SshConnectionSelector } from '../pickers/index.ts'
import { editSshConnection } from './edit-connection.ts'

/** Connects a project to another saved SSH connection. */
export const ChangeProjectConnectionModal = observer(
  ({ projectId, currentConnectionId, onSuccess, onClose }: ModalProps<'changeProjectConnectionModal'>) => {
    const [connectionId, setConnectionId] = useState(currentConnectionId)
    const { isSubmitting, error, submit, clearError } = useSubmission()

    function choose(id: string): void {
      setConnectionId(id)
      clearError()
    }

    function save(): void {
      if (!connectionId) return
      const data = getProjectStore(projectId)?.data
      if (data?.type === 'ssh' && data.connectionId === connectionId) {
        onClose()
        return
      }
      void submit(async () => {
        await appState.projects.updateProjectConnection(projectId, connectionId)
        onSuccess()
      })
    }

    return (
      <>
        <DialogHeader>
          <DialogTitle>Change SSH Connection</DialogTitle>
        </DialogHeader>
        <DialogContentArea>
          <Field>
            <FieldTitle>SSH Connection</FieldTitle>
            <SshConnectionSelector
              connectionId={connectionId}
              onConnectionIdChange={choose}
              onAddConnection={() => editSshConnection(choose)}
              onEditConnection={id => editSshConnection(choose, id)}
            />
            {error && <FieldError className="wrap-anywhere">{error}</FieldError>}
          </Field>
        </DialogContentArea>
        <DialogFooter>
          <Button variant="outline" disabled={isSubmitting} onClick={onClose}>
            Cancel
          </Button>
          <ConfirmButton disabled={!connectionId || isSubmitting} onClick={save}>
            {isSubmitting ? 'Saving…' : 'Save'}
          </ConfirmButton>
        </DialogFooter>
      </>
    )
  },
)
