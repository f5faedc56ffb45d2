/*
 * Asks for a name and hands it to the `onSave` of whoever opened the dialog, which does the actual
 * saving. The dialog itself only trims the name, refuses an empty one, and shows progress and
 * errors. It reports success once `onSave` has finished.
 */
import { useState, type FormEvent } from 'react'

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
  FieldLabel,
  Input,
} from '../../core/ui/index.ts'

/** Asks for a name under which the current state is saved. */
export function SaveSnapshotModal({ onSave, onSuccess, onClose }: ModalProps<'saveSnapshotModal'>) {
  const [typed, setTyped] = useState('')
  const { isSubmitting, error, submit, clearError } = useSubmission({ isLast: true })
  // A name of nothing but spaces counts as empty. The field keeps the spaces, so they can be typed
  // between words.
  const name = typed.trim()

  function save(event?: FormEvent): void {
    event?.preventDefault()
    // The Enter key gets here even while the button is disabled for want of a name.
    if (!name) return
    void submit(async () => {
      // If this rejects, `onSuccess` isn't reached, and the dialog stays open with the typed name
      // and the error.
      await onSave(name)
      onSuccess()
    })
  }

  // Cancel is disabled while the saving goes on, so this button can't close the dialog before the
  // outcome is known.
  return (
    <>
      <DialogHeader showCloseButton={false}>
        <DialogTitle>Save progress</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <form onSubmit={save}>
          <Field>
            <FieldLabel>Save name</FieldLabel>
            <Input
              data-autofocus
              placeholder="e.g. Added customer report"
              value={typed}
              onChange={event => {
                setTyped(event.target.value)
                clearError()
              }}
            />
            {error && <FieldError className="wrap-anywhere">{error}</FieldError>}
          </Field>
        </form>
      </DialogContentArea>
      <DialogFooter>
        <Button variant="outline" disabled={isSubmitting} onClick={onClose}>
          Cancel
        </Button>
        <ConfirmButton disabled={!name || isSubmitting} onClick={() => save()}>
          {isSubmitting ? 'Saving…' : 'Save'}
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
