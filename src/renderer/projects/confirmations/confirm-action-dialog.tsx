import { useEffect, useState } from 'react'

import { errorMessage } from '#shared/error-message.ts'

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

/**
 * Loads the warning while the dialog is already shown. Undefined while loading, and null if there is nothing to warn
 * about.
 */
function useWarning(find: ModalProps<'confirmActionModal'>['findWarning']): string | null | undefined {
  const [warning, setWarning] = useState<string | null>()
  useEffect(() => {
    let isCurrent = true
    find?.().then(
      found => isCurrent && setWarning(found ?? null),
      (error: unknown) => isCurrent && setWarning(errorMessage(error)),
    )
    return () => void (isCurrent = false)
  }, [find])
  return warning
}

/** Asks for confirmation before something that can't be undone. */
export function ConfirmActionDialog({
  title,
  description,
  confirmLabel = 'Confirm',
  variant = 'destructive',
  findWarning,
  onSuccess,
  onClose,
}: ModalProps<'confirmActionModal'>) {
  const warning = useWarning(findWarning)
  return (
    <>
      <DialogHeader showCloseButton={false}>
        <DialogTitle>{title}</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <DialogDescription className="wrap-anywhere">{description}</DialogDescription>
        {warning && (
          <Alert variant="destructive" className="mt-3">
            <AlertDescription className="wrap-anywhere whitespace-pre-line">{warning}</AlertDescription>
          </Alert>
        )}
        {findWarning && !warning && (
          // Its space is reserved, so that no button moves away under the pointer.
          <p role="status" className="mt-3 flex h-5 animate-late items-center gap-2 text-small text-foreground-muted">
            {warning === undefined && <Spinner size="sm" className="size-3.5" />}
            {warning === undefined ? 'Looking for work that would be lost…' : 'No work would be lost.'}
          </p>
        )}
      </DialogContentArea>
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Cancel
        </Button>
        <ConfirmButton variant={variant} onClick={() => onSuccess()}>
          {confirmLabel}
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
