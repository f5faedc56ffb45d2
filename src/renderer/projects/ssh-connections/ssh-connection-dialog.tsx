import { ArrowLeft } from 'lucide-react'
import { useState, type FormEvent } from 'react'

import type { SshAuthType } from '#shared/ssh.ts'

import { useSubmission } from '../../core/modal-host/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'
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
  FieldDescription,
  FieldError,
  FieldGroup,
  FieldLabel,
  FieldLegend,
  FieldSet,
  IconButton,
  Input,
  Label,
  RadioGroup,
  RadioGroupItem,
  Spinner,
  type InputProps,
} from '../../core/ui/index.ts'
import { toConfig, useConnectionForm, type ConnectionValues } from './connection-form.ts'
import { HostCheckSteps } from './host-check-steps.tsx'
import { useHostCheck } from './host-check.ts'

const AUTH_TYPES: { value: SshAuthType; label: string }[] = [
  { value: 'password', label: 'Password' },
  { value: 'key', label: 'SSH Key' },
  { value: 'agent', label: 'Agent' },
]

/**
 * Adds or changes an SSH connection. A new one can only be saved after a successful test that found git, and has the
 * agent for hosts if there is one.
 */
export function AddSshConnModal({ initialConfig, onSuccess, onClose }: ModalProps<'addSshConnModal'>) {
  const isEditing = initialConfig !== undefined
  const form = useConnectionForm(initialConfig)
  const [connectionId] = useState(() => initialConfig?.id ?? crypto.randomUUID())
  const { check, reset, test, prepare, installAgent } = useHostCheck(connectionId)
  const { isSubmitting, error, submit } = useSubmission()
  const { values } = form
  const config = toConfig(values, initialConfig)
  const isTesting = check.test === 'running'
  const hasGit = typeof check.dependencies === 'object' && check.dependencies.git.status === 'ok'
  const hasAgent = check.agent === undefined || (typeof check.agent === 'object' && check.agent.success)
  const canSave = (isEditing || (hasGit && hasAgent)) && !isSubmitting

  function set(change: Partial<ConnectionValues>): void {
    form.set(change)
    // The result is only valid for the tested values.
    if (!('name' in change)) reset()
  }

  function save(event?: FormEvent): void {
    event?.preventDefault()
    form.touchAll()
    if (!canSave || !form.isValid) return
    const request = () => sshConnections.saveConnection({ ...config, id: connectionId })
    void submit(async () => onSuccess((await form.discardDuring(request(), { staysShown: isEditing })).id))
  }

  const field = (name: Exclude<keyof ConnectionValues, 'authType' | 'port'>, label: string, input: InputProps) => {
    const errors = form.errorsOf(name)
    return (
      <Field invalid={errors !== undefined}>
        <FieldLabel>{label}</FieldLabel>
        <Input
          value={values[name]}
          onChange={event => set({ [name]: event.target.value })}
          onBlur={() => form.touch(name)}
          {...input}
        />
        <FieldError errors={errors} />
      </Field>
    )
  }
  const keep = isEditing ? 'Leave blank to keep existing' : undefined

  return (
    <>
      <DialogHeader showCloseButton={false}>
        <IconButton
          label="Back"
          size="icon-xs"
          className="-ml-1"
          onClick={() => {
            form.discard()
            onClose()
          }}
        >
          <ArrowLeft className="size-4" />
        </IconButton>
        <DialogTitle>{isEditing ? 'Edit SSH Connection' : 'Add SSH Connection'}</DialogTitle>
      </DialogHeader>
      <DialogContentArea>
        <form onSubmit={save}>
          <FieldGroup>
            {field('name', 'Connection Name', { placeholder: 'My Server', 'data-autofocus': true } as InputProps)}
            <div className="grid grid-cols-[1fr_6rem] gap-3">
              {field('host', 'Host', { placeholder: 'example.com' })}
              <Field invalid={form.errorsOf('port') !== undefined}>
                <FieldLabel>Port</FieldLabel>
                <Input
                  // With the type "number", scrolling the dialog would change it.
                  inputMode="numeric"
                  value={values.port || ''}
                  onChange={event => set({ port: Number(event.target.value.replaceAll(/\D/g, '')) })}
                  onBlur={() => form.touch('port')}
                />
                <FieldError errors={form.errorsOf('port')} />
              </Field>
            </div>
            {field('username', 'Username', { placeholder: 'ubuntu' })}
            <FieldSet>
              <FieldLegend variant="label">Authentication</FieldLegend>
              <RadioGroup
                aria-label="Authentication"
                className="h-8 flex-row items-center gap-6"
                value={values.authType}
                onValueChange={value => set({ authType: value as SshAuthType })}
              >
                {AUTH_TYPES.map(({ value, label }) => (
                  <Label key={value} className="font-normal">
                    <RadioGroupItem value={value} /> {label}
                  </Label>
                ))}
              </RadioGroup>
            </FieldSet>
            {values.authType === 'password' &&
              field('password', 'Password', {
                type: 'password',
                autoComplete: 'current-password',
                placeholder: keep,
              })}
            {values.authType === 'key' && (
              <div className="grid grid-cols-2 gap-3">
                {field('privateKeyPath', 'Private Key Path', { placeholder: '~/.ssh/id_rsa' })}
                <Field>
                  <FieldLabel>Passphrase</FieldLabel>
                  <Input
                    type="password"
                    placeholder={keep ?? 'Optional'}
                    value={values.passphrase}
                    onChange={event => set({ passphrase: event.target.value })}
                  />
                  {!isEditing && <FieldDescription>Leave empty if your key has no passphrase.</FieldDescription>}
                </Field>
              </div>
            )}
            {values.authType === 'agent' && (
              <p className="text-small text-foreground-muted">
                The SSH agent running on this machine will be used for authentication. Make sure your key is loaded into
                the agent.
              </p>
            )}
            <p className="text-small text-foreground-muted">
              Git on this host gets your GitHub token when it connects to GitHub. Administrators of the host can read
              it.
            </p>
            <HostCheckSteps
              check={check}
              onPrepare={() => void prepare(config)}
              onInstallAgent={() => void installAgent(config)}
            />
            {error && (
              <Alert variant="destructive">
                <AlertDescription className="wrap-anywhere">{error}</AlertDescription>
              </Alert>
            )}
          </FieldGroup>
          {/* Enter in a field only submits a form that contains a submit button. */}
          <button type="submit" hidden disabled={!canSave} />
        </form>
      </DialogContentArea>
      <DialogFooter className="sm:justify-between">
        <Button variant="outline" disabled={isTesting} onClick={() => void test(config, !isEditing)}>
          {isTesting && <Spinner size="sm" className="size-3.5" />}
          {isTesting ? 'Testing…' : 'Test Connection'}
        </Button>
        <ConfirmButton disabled={!canSave} onClick={() => save()}>
          {isSubmitting && <Spinner size="sm" className="size-3.5" />}
          {isSubmitting ? 'Saving…' : 'Save'}
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}
