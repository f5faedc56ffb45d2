/*
 * Edits how one agent's command line is built. The modal first reads the stored settings with
 * their defaults and overrides, and only then mounts the form. The form keeps just the fields that
 * were touched and lays them over the stored ones. From the result it derives the preview and the
 * config to be saved, where no config means that the agent's overrides are reset. After a save,
 * the cached settings are read again before the dialog reports success.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { Plus, RotateCcw, Trash2, TriangleAlert } from 'lucide-react'
import { Fragment, useId, useRef, useState, type ReactNode } from 'react'

import { getProvider } from '#shared/agent-catalog/index.ts'
import type { ProviderCustomConfig, SettingWithMeta } from '#shared/settings.ts'

import { log } from '../../core/log/index.ts'
import type { ModalProps } from '../../core/modals/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toastFailure } from '../../core/toast/index.ts'
import {
  Button,
  ConfirmButton,
  DialogContentArea,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  FailedState,
  IconButton,
  Input,
  Label,
} from '../../core/ui/index.ts'
import { InfoTooltip } from '../setting-cards/index.ts'
import { isInvalidName, previewCommand, toConfig, toForm, type ExecutionForm } from './execution-form.ts'

/**
 * The variables are a list of rows and not a string, so they have an editor of their own instead
 * of a text input.
 */
type TextField = Exclude<keyof ExecutionForm, 'variables'>

interface FieldTexts {
  label: string
  help: string
  /** Shown in the empty field if the agent has no default. */
  placeholder: string
}

/**
 * Typed as a full record, so a new field in `ExecutionForm` doesn't compile until it has texts
 * here.
 */
const FIELDS: Record<keyof ExecutionForm, FieldTexts> = {
  cli: {
    label: 'CLI Command',
    help: 'The CLI command to execute (e.g., claude, codex)',
    placeholder: 'CLI command',
  },
  resumeFlag: {
    label: 'Resume Flag',
    help: 'Flag used when resuming a session (e.g., -c -r)',
    placeholder: '(none)',
  },
  defaultArgs: { label: 'Default Args', help: 'Default arguments (e.g., run -s)', placeholder: '(none)' },
  extraArgs: {
    label: 'Additional parameters',
    help: 'Extra flags appended to the command (e.g. --enable-all-github-mcp-tools)',
    placeholder: 'e.g. --enable-all-github-mcp-tools',
  },
  variables: {
    label: 'Environment variables',
    help: 'Environment variables set when running the agent',
    placeholder: '',
  },
  autoApproveFlag: { label: 'Auto-approve Flag', help: 'Flag used in auto-approve mode', placeholder: '(none)' },
  initialPromptFlag: {
    label: 'Initial Prompt Flag',
    help: 'Flag for passing initial prompt (empty means pass directly)',
    placeholder: '(pass directly)',
  },
}

/** Changes how an agent is started. The changes apply to the conversations that are started later. */
export function CustomCommandModal({ providerId, onSuccess, onClose }: ModalProps<'customCommandModal'>) {
  // For a minute, reopening the dialog uses the cached settings without a new request. A save
  // invalidates them earlier. The agent's id is in the key, so agents don't share an entry.
  const { data, error, refetch } = useQuery({
    queryKey: ['providerSettings', providerId, 'meta'],
    queryFn: () => rpc.providerSettings.getItemWithMeta(providerId),
    staleTime: 60_000,
  })
  // Data is checked before the error, so a later refetch that fails doesn't take away a form that
  // is already in use.
  return (
    <>
      <DialogHeader showCloseButton={false}>
        <DialogTitle>{getProvider(providerId)?.name} Execution Settings</DialogTitle>
      </DialogHeader>
      {data ? (
        <ExecutionSettings providerId={providerId} stored={data} onSuccess={onSuccess} onClose={onClose} />
      ) : (
        // Nothing can be saved here. It would replace the person's settings, which are not known.
        <>
          <DialogContentArea>
            {error ? (
              <FailedState
                label="The settings can't be read"
                description={error.message}
                className="h-auto"
                onRetry={() => void refetch()}
              />
            ) : (
              <p role="status" className="text-foreground-passive">
                Loading...
              </p>
            )}
          </DialogContentArea>
          <DialogFooter>
            <Button variant="outline" onClick={onClose}>
              Cancel
            </Button>
          </DialogFooter>
        </>
      )}
    </>
  )
}

interface ExecutionSettingsProps extends ModalProps<'customCommandModal'> {
  stored: SettingWithMeta<ProviderCustomConfig>
}

function ExecutionSettings({ providerId, stored, onSuccess, onClose }: ExecutionSettingsProps) {
  // `value` fills the form, `defaults` gives the placeholders and the reset, and `overrides` tells
  // whether anything custom is stored.
  const { value, defaults, overrides } = stored
  // Holds only what was changed in this dialog. It starts empty, so an untouched field keeps
  // following `stored`.
  const [typed, setTyped] = useState<Partial<ExecutionForm>>({})
  // A key in `typed` wins even if its text is empty. With a stored `cli` of "claude" and a typed
  // one of "", the field stays empty and doesn't jump back.
  const form = { ...toForm(value), ...typed }
  // Computed on each render from the whole form. A falsy result makes Save reset the item instead
  // of updating it.
  const config = toConfig(form, defaults)
  // Looks at what is stored, not at what is typed. The notice therefore stays after "Reset to
  // Defaults" until the reset has been saved.
  const isOverridden = Object.keys(overrides).length > 0
  // Merges into the latest state through the updater function, so changes made in quick succession
  // don't overwrite each other.
  const change = (changed: Partial<ExecutionForm>) => setTyped(before => ({ ...before, ...changed }))

  const save = useMutation({
    mutationFn: () =>
      config ? rpc.providerSettings.updateItem(providerId, config) : rpc.providerSettings.resetItem(providerId),
    onSuccess: async () => {
      // The key is a prefix that also matches the "meta" query above. `all` includes queries that
      // no mounted component uses. Because this is awaited, the save stays pending and the buttons
      // stay disabled until the new settings have been read.
      await queryClient.invalidateQueries({ queryKey: ['providerSettings', providerId], refetchType: 'all' })
      onSuccess()
    },
    // The dialog stays open and `typed` is kept, so the person can try again without entering
    // anything twice.
    onError: error => {
      log.warn('Failed to save provider custom config:', error)
      toastFailure('Failed to save the settings', error)
    },
  })

  // An agent's default is shown as the placeholder of an emptied field. A missing or empty default
  // falls through to the text in `FIELDS`, because of `||`.
  const initial = toForm(defaults)
  const text = (field: TextField) => (
    <Row {...FIELDS[field]}>
      {id => (
        <Input
          id={id}
          // Before it is the button that explains it.
          data-autofocus={field === 'cli' || undefined}
          spellCheck={false}
          className="font-mono text-small"
          placeholder={initial[field] || FIELDS[field].placeholder}
          value={form[field]}
          onValueChange={changed => change({ [field]: changed })}
        />
      )}
    </Row>
  )
  // "Reset to Defaults" only fills the form; nothing is stored before Save. Save is disabled if
  // there are neither stored overrides nor a config, since there is then nothing to remove or
  // write. With stored overrides it stays enabled even without a config, because that is how they
  // are removed.
  return (
    <>
      <DialogContentArea className="gap-4">
        <div className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-6 gap-y-2">
          {text('cli')}
          {text('resumeFlag')}
          {text('defaultArgs')}
          {text('extraArgs')}
          <Row {...FIELDS.variables}>
            {id => <Variables id={id} variables={form.variables} onChange={variables => change({ variables })} />}
          </Row>
          {text('autoApproveFlag')}
          {text('initialPromptFlag')}
        </div>
        <section>
          <h3 className="mb-2 font-medium">Command Preview</h3>
          <code className="block rounded-control bg-hover px-3 py-2 font-mono text-small wrap-anywhere text-foreground-muted">
            {previewCommand(form)}
          </code>
          {isOverridden && (
            <p className="mt-2 flex items-center gap-2 text-small text-warning">
              <TriangleAlert className="size-3.5" /> Custom configuration is applied
            </p>
          )}
        </section>
      </DialogContentArea>
      <DialogFooter>
        <Button
          variant="ghost"
          className="sm:mr-auto"
          disabled={save.isPending}
          onClick={() => setTyped(toForm(defaults))}
        >
          <RotateCcw className="size-3.5" /> Reset to Defaults
        </Button>
        <Button variant="outline" disabled={save.isPending} onClick={onClose}>
          Cancel
        </Button>
        <ConfirmButton disabled={save.isPending || (!isOverridden && !config)} onClick={() => save.mutate()}>
          {save.isPending ? 'Saving...' : 'Save'}
        </ConfirmButton>
      </DialogFooter>
    </>
  )
}

/**
 * Returns a fragment, so the caption and the field become two cells of the surrounding two-column
 * grid. A wrapper element would put both into one cell.
 */
function Row({ label, help, children }: Omit<FieldTexts, 'placeholder'> & { children: (id: string) => ReactNode }) {
  // Ties the caption to the field. An input takes the id itself, while the group of variables
  // refers to the caption through the `-label` suffix, so both places must use the same suffix.
  const id = useId()
  return (
    <>
      <span className="flex h-8 items-center gap-1">
        <Label id={`${id}-label`} htmlFor={id} className="font-normal">
          {label}
        </Label>
        <InfoTooltip label="More information" content={help} />
      </span>
      {children(id)}
    </>
  )
}

interface VariablesProps {
  id: string
  variables: ExecutionForm['variables']
  /**
   * Receives the complete new list, not just the changed row.
   */
  onChange: (variables: ExecutionForm['variables']) => void
}

/**
 * Has no state of its own: the rows come from the form, and adding, editing or removing one hands
 * a new array to the parent. A row with an invalid name stays in the list with a message, so it
 * can still be corrected.
 */
function Variables({ id, variables, onChange }: VariablesProps) {
  // Copies the row at `index` and passes the others on as they are. For index 1 and `{ value: 'x'
  // }`, only the second row gets a new value, and its key stays.
  const change = (index: number, changed: Partial<VariablesProps['variables'][number]>) =>
    onChange(variables.map((each, at) => (at === index ? { ...each, ...changed } : each)))
  const addButton = useRef<HTMLButtonElement>(null)
  return (
    <div role="group" aria-labelledby={`${id}-label`} className="flex flex-col items-start gap-2">
      {variables.map(({ key, value }, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the rows have nothing else that stays the same
        <Fragment key={index}>
          <div className="flex w-full items-center gap-2">
            <Input
              aria-label="Name"
              placeholder="KEY"
              // A row that was just added.
              autoFocus={key === ''}
              spellCheck={false}
              className="flex-[2] font-mono text-small"
              aria-invalid={isInvalidName(key)}
              value={key}
              onValueChange={changed => change(index, { key: changed })}
            />
            <Input
              aria-label="Value"
              placeholder="value"
              spellCheck={false}
              className="flex-[3] font-mono text-small"
              value={value}
              onValueChange={changed => change(index, { value: changed })}
            />
            <IconButton
              label="Remove"
              size="icon-sm"
              onClick={() => {
                // Filters by position, because two rows may have the same name. The React keys are
                // positions too: if the first of three rows is removed, the other two move up and
                // the third set of elements is unmounted. The inputs show the right texts because
                // their values come from `variables`.
                onChange(variables.filter((_, at) => at !== index))
                // The clicked button may vanish or now belong to the next row. The add button
                // exists even without any rows, so the focus has a stable place to go.
                addButton.current?.focus()
              }}
            >
              <Trash2 className="size-3.5" />
            </IconButton>
          </div>
          {isInvalidName(key) && (
            <p role="alert" className="text-small text-destructive">
              A name has only letters, digits and underscores, and no digit at its start. This variable is not saved.
            </p>
          )}
        </Fragment>
      ))}
      <Button
        ref={addButton}
        variant="ghost"
        size="sm"
        className="h-8"
        onClick={() => onChange([...variables, { key: '', value: '' }])}
      >
        <Plus className="size-3.5" /> Add variable
      </Button>
    </div>
  )
}
