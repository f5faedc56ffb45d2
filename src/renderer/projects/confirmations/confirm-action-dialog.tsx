import { useEffect, useState } from 'react'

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
} from '../../core/ui/index.ts'

/** The question does not wait for it. */
function useWarning(find: ModalProps<'confirmActionModal'>['findWarning']): string | undefined {
  const [warning, setWarning] = useState<string>()
  useEffect(() => {
    let isCurrent = true
    find?.().then(
      found => isCurrent && setWarning(found),
      () => {},
    )
    return () => void (isCurrent = false)
  }, [find])
  return warning
}

/** Asks once more before something is done that can not be taken back. */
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
