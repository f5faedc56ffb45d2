import { Field, FieldError, FieldTitle } from '../../core/ui/index.ts'
import { ComboboxPopover } from './combobox-popover.tsx'
import { PickerButton } from './picker-button.tsx'

interface OwnerFieldProps {
  owner: string | undefined
  owners: readonly string[]
  /** Why they are not known. */
  error: Error | null
  onOwnerChange: (owner: string) => void
}

/** Under whose name a repository is made. */
export function OwnerField({ owner, owners, error, onOwnerChange }: OwnerFieldProps) {
  return (
    <Field>
      <FieldTitle>Owner</FieldTitle>
      <ComboboxPopover
        trigger={<PickerButton aria-label={`Owner: ${owner ?? 'none'}`}>{owner ?? 'No owner'}</PickerButton>}
        items={owners.map(login => ({ value: login, label: login }))}
        value={owner ? { value: owner, label: owner } : null}
        onValueChange={({ value }) => onOwnerChange(value)}
      />
      {error && <FieldError className="wrap-anywhere">{error.message}</FieldError>}
    </Field>
  )
}
