/*
 * Lets the person write a new prompt or change an existing one. The typed text lives in a draft
 * that outlasts the dialog, and both Cancel and Save discard it. Nothing is stored from here: the
 * trimmed texts go to `onSuccess`, and whoever opened the dialog applies them.
 */
import { useDraft } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldGroup,
  FieldLabel,
  Input,
  Textarea,
} from '../../core/ui/index.ts'

export function PromptModal({ entry, onSuccess, onClose }: ModalProps<'promptModal'>) {
  // The id in the key gives each saved prompt a draft of its own. `entry` is spread last, so its
  // texts replace the empty defaults.
  const { draft, change, discard } = useDraft(`prompt ${entry?.id ?? ''}`, { title: '', prompt: '', ...entry })
  // Only these copies are trimmed: a title of spaces keeps Save disabled, while the field still
  // shows what was typed.
  const [title, prompt] = [draft.title.trim(), draft.prompt.trim()]
  return (
    <>
      <DialogHeader>
        <DialogTitle>{entry ? 'Edit Prompt' : 'New Prompt'}</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <FieldGroup>
          <Field>
            <FieldLabel>Title</FieldLabel>
            <Input
              data-autofocus
              placeholder="Security review"
              value={draft.title}
              onChange={event => change({ title: event.target.value })}
            />
          </Field>
          <Field>
            <FieldLabel>Prompt</FieldLabel>
            <Textarea
              placeholder="Write the prompt agents should receive."
              className="max-h-[50vh] min-h-30 resize-y"
              value={draft.prompt}
              onChange={event => change({ prompt: event.target.value })}
            />
          </Field>
        </FieldGroup>
      </DialogContentArea>
      <DialogFooter>
        <Button
          variant="outline"
          onClick={() => {
            discard()
            onClose()
          }}
        >
          Cancel
        </Button>
        <ConfirmButton
          disabled={!title || !prompt}
          onClick={() => {
            discard()
            onSuccess({ title, prompt })
          }}
        >
          Save
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
