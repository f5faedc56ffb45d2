import { X } from 'lucide-react'

import { cn, Field, FieldBox, FieldTitle, IconButton } from '../../core/ui/index.ts'
import { addRow, type KeyValueRow } from './server-form.ts'

/** Values with such names are secret, so they are only readable while they are being edited. */
const SECRET = /key|token|secret|passw|auth|credential|cookie/i

const INPUT =
  'h-8 w-0 min-w-0 flex-1 bg-transparent px-3 font-mono text-small outline-none placeholder:text-foreground-passive focus-visible:inset-ring focus-visible:inset-ring-accent'

interface KeyValueSectionProps {
  label: string
  /** The text of the button that adds a row. */
  addLabel: string
  rows: KeyValueRow[]
  onChange: (rows: KeyValueRow[]) => void
  /** Whether the server needs a value, by its key. */
  credentialKeys: Map<string, boolean>
}

/** A list of keys with their values, such as headers. */
export function KeyValueSection({ label, addLabel, rows, onChange, credentialKeys }: KeyValueSectionProps) {
  const edit = (id: string, change: Partial<KeyValueRow>) =>
    onChange(rows.map(row => (row.id === id ? { ...row, ...change } : row)))
  return (
    <Field>
      <FieldTitle>{label}</FieldTitle>
      <FieldBox role="group" aria-label={label}>
        {rows.map(({ id, key, value }) => {
          const isRequired = credentialKeys.get(key)
          const isMissing = isRequired === true && value === ''
          return (
            <div key={id} className="flex items-center">
              <input
                aria-label="Key"
                placeholder="KEY"
                // A row that was just added.
                autoFocus={key === ''}
                autoComplete="off"
                spellCheck={false}
                className={INPUT}
                value={key}
                onChange={event => edit(id, { key: event.target.value })}
              />
              <input
                aria-label={`Value of ${key || 'the new key'}`}
                aria-required={isRequired}
                data-autofocus={isRequired !== undefined || undefined}
                placeholder={isRequired === undefined ? 'value' : isRequired ? 'Required' : 'Optional'}
                autoComplete="off"
                spellCheck={false}
                className={cn(
                  INPUT,
                  'border-l',
                  isMissing && 'bg-warning/14 placeholder:text-warning',
                  SECRET.test(key) && value && 'not-focus:[-webkit-text-security:disc]',
                )}
                value={value}
                onChange={event => edit(id, { value: event.target.value })}
              />
              <IconButton
                label={`Remove ${key || 'the new key'}`}
                size="icon-xs"
                className="mx-1"
                onClick={() => onChange(rows.filter(row => row.id !== id))}
              >
                <X className="size-3.5" />
              </IconButton>
            </div>
          )
        })}
        <button
          type="button"
          className="h-8 px-3 text-left text-small text-accent outline-none hover:underline"
          onClick={() => onChange(addRow(rows))}
        >
          {addLabel}
        </button>
      </FieldBox>
    </Field>
  )
}
