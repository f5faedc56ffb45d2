import { ComboboxPopover, Field, FieldError, FieldTitle, PickerButton } from '../../core/ui/index.ts'

interface OwnerFieldProps {
  owner: string | undefined
  owners: readonly string[]
  /** Why the owners could not be loaded. */
  error: Error | null
  onOwnerChange: (owner: string) => void
}

/** Picks the owner of a new repository. */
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
