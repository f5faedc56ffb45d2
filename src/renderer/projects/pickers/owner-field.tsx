/*
 * Shows the chosen owner on a button that opens a list of GitHub logins, with the loading error
 * below it. The parent holds the choice and passes in what GithubOwners describes, so nothing is
 * requested here.
 */
import { ComboboxPopover, Field, FieldError, FieldTitle, PickerButton } from '../../core/ui/index.ts'
import type { GithubOwners } from './github-owners.ts'

interface OwnerFieldProps extends GithubOwners {
  owner: string | undefined
  onOwnerChange: (owner: string) => void
}

/** Picks the owner of a new repository. */
export function OwnerField({ owner, owners, error, isLoading, onOwnerChange }: OwnerFieldProps) {
  // A chosen owner is shown even while the list loads; the two other texts appear just when owner
  // is null or undefined.
  const shown = owner ?? (isLoading ? 'Loading…' : 'No owner')
  return (
    <Field>
      <FieldTitle>Owner</FieldTitle>
      <ComboboxPopover
        trigger={<PickerButton aria-label={`Owner: ${owner ?? 'none'}`}>{shown}</PickerButton>}
        items={owners.map(login => ({ value: login, label: login }))}
        value={owner ? { value: owner, label: owner } : null}
        onValueChange={({ value }) => onOwnerChange(value)}
      />
      {error && <FieldError className="wrap-anywhere">{error.message}</FieldError>}
    </Field>
  )
}
