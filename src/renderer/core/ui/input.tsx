import { Input as BaseInput } from '@base-ui/react/input'
import type { ComponentProps, KeyboardEvent } from 'react'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

/** What every bordered field shares. Its ring lies inside, so that no scrolling parent cuts it off. */
export const FIELD =
  'rounded-control border border-border-control bg-control outline-none transition-colors aria-invalid:border-destructive aria-invalid:inset-ring aria-invalid:inset-ring-destructive'

/** A field that is invalid stays red, and then shows the focus by a thicker ring. */
export const FIELD_FOCUS =
  'focus-visible:border-accent focus-visible:inset-ring focus-visible:inset-ring-accent aria-invalid:focus-visible:inset-ring-2'

/** A field that opens a list to choose from. */
export const PICKER = cn(
  FIELD,
  FIELD_FOCUS,
  'flex h-8 w-fit min-w-0 items-center justify-between gap-2 px-3 whitespace-nowrap select-none hover:bg-control-hover data-disabled:pointer-events-none data-disabled:opacity-50 data-placeholder:text-foreground-passive data-popup-open:bg-control-hover',
  "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-3.5",
)

function leaveOnEscape(event: KeyboardEvent<HTMLInputElement>) {
  // While an input method is at work, Escape only takes back what it proposes.
  if (event.key === 'Escape' && !event.nativeEvent.isComposing) event.currentTarget.blur()
}

export type InputProps = PartProps<typeof BaseInput>

/** The browser keeps nothing of what is typed here on the disk. A token or a password wants `type="password"` too. */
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
    // Drawn through the headless input, so that a field names and describes it like every other control.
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
