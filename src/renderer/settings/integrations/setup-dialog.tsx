import { useState } from 'react'

import { findAddressFault } from '#shared/addresses.ts'

import { useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  FieldDescription,
  FieldGroup,
  FieldLabel,
  Input,
  Spinner,
} from '../../core/ui/index.ts'
import { useIntegrationsContext } from './integrations-context.tsx'
import { ISSUE_PROVIDER_META } from './issue-trackers.ts'
import { TRACKERS, type Credentials } from './trackers.tsx'

/** Asks for the credentials of an issue tracker. They are only kept until the dialog closes. */
export function IntegrationSetupModal({ integration, onSuccess, onClose }: ModalProps<'integrationSetupModal'>) {
  const { connect, cancel, isBusy } = useIntegrationsContext()
  const [typed, setTyped] = useState<Credentials>({})
  const { error, submit } = useSubmission()
  const { subtitle, fields, help } = TRACKERS[integration]
  const isConnecting = isBusy(integration)
  const credentials = Object.fromEntries(fields.map(({ name }) => [name, (typed[name] ?? '').trim()]))
  const canConnect = Object.values(credentials).every(Boolean) && !isConnecting

  const connectNow = () =>
    submit(async () => {
      if (await connect(integration, credentials)) onSuccess()
    })

  return (
    <>
      <DialogHeader showCloseButton={false} className="flex-col items-start gap-1">
        <DialogTitle>Connect {ISSUE_PROVIDER_META[integration].displayName}</DialogTitle>
        <DialogDescription>{subtitle}</DialogDescription>
      </DialogHeader>
      <DialogContentArea className="gap-4">
        <form
          onSubmit={event => {
            event.preventDefault()
            void connectNow()
          }}
        >
          <FieldGroup>
            {fields.map(({ name, label, placeholder, isSecret }, index) => (
              <Field key={name}>
                <FieldLabel>{label}</FieldLabel>
                <Input
                  data-autofocus={index === 0 || undefined}
                  type={isSecret ? 'password' : 'text'}
                  placeholder={placeholder}
                  spellCheck={false}
                  value={typed[name] ?? ''}
                  onValueChange={text => setTyped(before => ({ ...before, [name]: text }))}
                />
                {name === 'instanceUrl' && findAddressFault(credentials[name]!) && (
                  <FieldDescription>{findAddressFault(credentials[name]!)}</FieldDescription>
                )}
              </Field>
            ))}
          </FieldGroup>
          {/* Enter in a field only submits a form that contains a submit button. */}
          <button type="submit" hidden disabled={!canConnect} />
        </form>
        <div className="rounded-panel border bg-hover px-3 py-2 text-small wrap-anywhere text-foreground-muted">
          {help}
        </div>
        {error && (
          <p role="alert" className="text-small wrap-anywhere text-destructive">
            {error}
          </p>
        )}
      </DialogContentArea>
      <DialogFooter>
        <Button
          variant="outline"
          onClick={() => {
            cancel(integration)
            onClose()
          }}
        >
          Cancel
        </Button>
        <ConfirmButton disabled={!canConnect} onClick={() => void connectNow()}>
          {isConnecting && <Spinner size="sm" />} Connect
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
