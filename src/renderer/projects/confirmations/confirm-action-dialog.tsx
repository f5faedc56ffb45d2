import { useEffect, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'

import { useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Alert,
  AlertDescription,
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Spinner,
} from '../../core/ui/index.ts'

/** After this time the person may go on without an answer, which a lost host never gives. */
const PATIENCE_MS = 20_000
const NO_ANSWER = 'It could not be found out yet whether work would be lost.'

/**
 * Loads the warning while the dialog is already shown. Undefined while loading, and null if there is nothing to warn
 * about.
 */
function useWarning(find: ModalProps<'confirmActionModal'>['findWarning']): string | null | undefined {
  const [warning, setWarning] = useState<string | null>()
  useEffect(() => {
    if (!find) return undefined
    let isCurrent = true
    const timer = setTimeout(() => setWarning(known => (known === undefined ? NO_ANSWER : known)), PATIENCE_MS)
    find().then(
      found => isCurrent && setWarning(found ?? null),
      (error: unknown) => isCurrent && setWarning(errorMessage(error)),
    )
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [find])
  return warning
}

/** Asks for confirmation before something that can't be undone. */
export function ConfirmActionDialog({
  title,
  description,
  confirmLabel = 'Confirm',
  cancelLabel = 'Cancel',
  variant = 'destructive',
  lang,
  work,
  findWarning,
  onSuccess,
  onClose,
}: ModalProps<'confirmActionModal'>) {
  const warning = useWarning(findWarning)
  const isLooking = findWarning !== undefined && warning === undefined
  const { isSubmitting, error, submit } = useSubmission({ isLast: true })
  const workFirst = async () => {
    await work?.()
    onSuccess()
  }
  return (
    <>
      <DialogHeader showCloseButton={false}>
        <DialogTitle lang={lang}>{title}</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <DialogDescription lang={lang} className="wrap-anywhere whitespace-pre-line">
          {description}
        </DialogDescription>
        {(warning || error) && (
          <Alert variant="destructive" className="mt-3">
            <AlertDescription className="wrap-anywhere whitespace-pre-line">{error ?? warning}</AlertDescription>
          </Alert>
        )}
        {findWarning && !warning && (
          // Its space is reserved, so that no button moves away under the pointer.
          <p role="status" className="mt-3 flex h-5 animate-late items-center gap-2 text-small text-foreground-muted">
            {isLooking && <Spinner size="sm" className="size-3.5" />}
            {isLooking ? 'Looking for work that would be lost…' : 'No work would be lost.'}
          </p>
        )}
      </DialogContentArea>
      <DialogFooter lang={lang}>
        <Button variant="outline" onClick={onClose}>
          {cancelLabel}
        </Button>
        <ConfirmButton
          variant={variant}
          disabled={isLooking || isSubmitting}
          onClick={() => (work ? void submit(workFirst) : onSuccess())}
        >
          {isSubmitting && <Spinner size="sm" className="size-3.5" />}
          {confirmLabel}
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
