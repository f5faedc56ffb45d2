/*
 * Asks for the name of a new webhook and creates it. The typed name lives in a draft, while a
 * local flag and the submission state drive the error texts and the disabled buttons. The form's
 * submit event and the confirm button both end in `save`, which checks the name before anything is
 * sent.
 */
import { useRef, useState, type FormEvent } from 'react'

import { useDraft, useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Alert,
  AlertDescription,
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
  Spinner,
} from '../../core/ui/index.ts'
import { useCreateWebhook } from './use-automations.ts'

/** Creates a webhook. */
export function WebhookModal({ onSuccess, onClose }: ModalProps<'webhookModal'>) {
  const { draft, change, discard, discardDuring } = useDraft('webhook', { name: '' })
  const { name } = draft
  const [isMissing, setMissing] = useState(false)
  const input = useRef<HTMLInputElement>(null)
  const { mutateAsync: create } = useCreateWebhook()
  const { isSubmitting, error, submit } = useSubmission()

  // The confirm button sits outside the form and calls this without an event, whereas Enter in the
  // field submits the form and passes one.
  function save(event?: FormEvent): void {
    // Otherwise the browser would submit the form itself and load a page.
    event?.preventDefault()
    // A name of spaces only trims to an empty string and counts as missing, so the field gets the
    // focus and nothing is created.
    if (!name.trim()) {
      setMissing(true)
      input.current?.focus()
      return
    }
    // `onSuccess` comes after the await, so it is not reached if creating the webhook rejects.
    void submit(async () => {
      await discardDuring(create({ name: name.trim() }))
      onSuccess()
    })
  }

  return (
    <>
      <DialogHeader>
        <DialogTitle lang="pt-BR">Criar webhook</DialogTitle>
      </DialogHeader>
      <DialogContentArea lang="pt-BR">
        <form onSubmit={save}>
          <Field invalid={isMissing}>
            <FieldLabel>Nome</FieldLabel>
            <Input
              ref={input}
              data-autofocus
              placeholder="e.g. GitHub PR opened"
              value={name}
              onChange={event => {
                change({ name: event.target.value })
                setMissing(false)
              }}
            />
            {isMissing && <FieldError>Insira um nome para o webhook.</FieldError>}
          </Field>
        </form>
        {error && (
          <Alert variant="destructive" className="mt-3">
            <AlertDescription className="wrap-anywhere">{error}</AlertDescription>
          </Alert>
        )}
      </DialogContentArea>
      <DialogFooter lang="pt-BR">
        <Button
          variant="outline"
          disabled={isSubmitting}
          onClick={() => {
            discard()
            onClose()
          }}
        >
          Cancelar
        </Button>
        <ConfirmButton disabled={isSubmitting} onClick={() => save()}>
          {isSubmitting && <Spinner size="sm" className="size-3.5" />}
          Criar
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
