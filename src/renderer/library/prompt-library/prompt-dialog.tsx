import { useState } from 'react'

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
  const [title, setTitle] = useState(entry?.title ?? '')
  const [prompt, setPrompt] = useState(entry?.prompt ?? '')
  const texts = { title: title.trim(), prompt: prompt.trim() }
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
              value={title}
              onChange={event => setTitle(event.target.value)}
            />
          </Field>
          <Field>
            <FieldLabel>Prompt</FieldLabel>
            <Textarea
              placeholder="Write the prompt agents should receive."
              className="max-h-[50vh] min-h-30 resize-y"
              value={prompt}
              onChange={event => setPrompt(event.target.value)}
            />
          </Field>
        </FieldGroup>
      </DialogContentArea>
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Cancel
        </Button>
        <ConfirmButton disabled={!texts.title || !texts.prompt} onClick={() => onSuccess(texts)}>
          Save
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
