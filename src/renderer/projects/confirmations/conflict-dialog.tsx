import { useCloseGuard } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Button,
  DialogContentArea,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../core/ui/index.ts'

/** Asks which version of a file to keep. It can't be dismissed, so that neither version is lost by accident. */
export function ConflictDialog({ filePath, onSuccess }: ModalProps<'conflictDialog'>) {
  useCloseGuard(true)
  const shortPath = filePath.split('/').slice(-2).join('/')
  return (
    <>
      <DialogHeader showCloseButton={false}>
        <DialogTitle>File Modified Externally</DialogTitle>
      </DialogHeader>
      {/* The focus is not on a button, because the person may still be typing. */}
      <DialogContentArea data-autofocus tabIndex={-1} className="outline-none">
        <DialogDescription>
          <code className="font-mono wrap-anywhere text-foreground">{shortPath}</code> was changed outside the editor
          while you have unsaved edits. What would you like to do?
        </DialogDescription>
      </DialogContentArea>
      <DialogFooter>
        <Button variant="outline" onClick={() => onSuccess(false)}>
          Keep Mine
        </Button>
        <Button onClick={() => onSuccess(true)}>Accept Incoming</Button>
      </DialogFooter>
    </>
  )
}
