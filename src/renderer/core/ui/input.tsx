import { Input as BaseInput } from '@base-ui/react/input'
import type { ComponentProps, KeyboardEvent } from 'react'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

/** The style of every bordered field. The focus ring is inside the border, so that no scrolling parent cuts it off. */
export const FIELD =
  'rounded-control border border-border-control bg-control outline-none transition-colors aria-invalid:border-destructive aria-invalid:inset-ring aria-invalid:inset-ring-destructive'

/** An invalid field stays red, and shows the focus by a thicker ring. */
export const FIELD_FOCUS =
  'focus-visible:border-accent focus-visible:inset-ring focus-visible:inset-ring-accent aria-invalid:focus-visible:inset-ring-2'

/** The style of a field that opens a list. */
export const PICKER = cn(
  FIELD,
  FIELD_FOCUS,
  'flex h-8 w-fit min-w-0 items-center justify-between gap-2 px-3 whitespace-nowrap select-none hover:bg-control-hover data-disabled:pointer-events-none data-disabled:opacity-50 data-placeholder:text-foreground-passive data-popup-open:bg-control-hover',
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-3.5",
)

function leaveOnEscape(event: KeyboardEvent<HTMLInputElement>) {
  // While an input method is active, Escape only cancels its suggestion.
  if (event.key === 'Escape' && !event.nativeEvent.isComposing) event.currentTarget.blur()
}

export type InputProps = PartProps<typeof BaseInput>

/**
 * Autocomplete is off, so the browser stores nothing that is typed here. For tokens and passwords also use
 * `type="password"`.
 */
export function Input({ className, ...props }: InputProps) {
  return (
    <BaseInput
      data-slot="input"
      autoComplete="off"
      className={cn(
        FIELD,
        FIELD_FOCUS,
        'h-8 w-full min-w-0 px-3 text-ellipsis disabled:pointer-events-none disabled:opacity-50',
        className,
      )}
      onKeyDown={leaveOnEscape}
      {...props}
    />
  )
}

export type TextareaProps = ComponentProps<'textarea'>

export function Textarea({ className, ...props }: TextareaProps) {
  return (
    // Rendered through `BaseInput`, so that a surrounding `Field` labels and describes it.
    <BaseInput
      render={<textarea />}
      data-slot="textarea"
      autoComplete="off"
      className={cn(
        FIELD,
        FIELD_FOCUS,
        'field-sizing-content min-h-16 w-full min-w-0 resize-none px-3 py-1.5 disabled:pointer-events-none disabled:opacity-50',
        className,
      )}
      {...(props as InputProps)}
    />
  )
}
