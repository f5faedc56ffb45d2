/*
 * Offers two radio buttons for the visibility of a repository. The parent holds the choice, and
 * the label serves both as the visible legend and as the name of the radio group.
 */
import { FieldLegend, FieldSet, Label, RadioGroup, RadioGroupItem } from '../../core/ui/index.ts'

/**
 * These strings are also the values of the radio buttons below, which is what makes the cast in
 * onValueChange hold. A new value needs its own button there.
 */
export type RepositoryVisibility = 'private' | 'public'

interface VisibilityFieldProps {
  label: string
  visibility: RepositoryVisibility
  onVisibilityChange: (visibility: RepositoryVisibility) => void
}

/** Whether a new repository is private or public. */
export function VisibilityField({ label, visibility, onVisibilityChange }: VisibilityFieldProps) {
  return (
    <FieldSet>
      <FieldLegend variant="label">{label}</FieldLegend>
      <RadioGroup
        aria-label={label}
        className="h-8 flex-row items-center gap-5"
        value={visibility}
        onValueChange={value => onVisibilityChange(value as RepositoryVisibility)}
      >
        <Label className="font-normal">
          <RadioGroupItem value="private" /> Private
        </Label>
        <Label className="font-normal">
          <RadioGroupItem value="public" /> Public
        </Label>
      </RadioGroup>
    </FieldSet>
  )
}
