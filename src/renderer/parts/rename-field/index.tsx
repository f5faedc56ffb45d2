import { useEffect, useRef, type KeyboardEvent } from 'react'

import { cn, Input } from '../../core/ui/index.ts'

interface RenameFieldProps {
  /** The accessible name of the field. */
  label: string
  initialValue: string
  /** Called with the trimmed name, if it has changed. */
  onRename: (name: string) => void
  /** Called when the field should be removed, whether or not the name has changed. */
  onEnd: () => void
  className?: string
}

/** A field that replaces a name while it is edited. Enter and leaving the field rename, Escape cancels. */
export function RenameField({ label, initialValue, onRename, onEnd, className }: RenameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const hasEnded = useRef(false)
  useEffect(() => {
    const before = document.activeElement
    const places = ancestors(field.current!)
    // Waits two frames, because the menu that opened the field returns the focus first.
    const frame = requestAnimationFrame(() => requestAnimationFrame(() => field.current?.select()))
    return () => {
      cancelAnimationFrame(frame)
      if (document.activeElement !== document.body) return
      if (before instanceof HTMLElement && before !== document.body && before.isConnected) before.focus()
      // The element that had the focus was replaced, so the focus moves to the first control nearby.
      else
        places
          .find(place => place.isConnected)
          ?.querySelector<HTMLElement>('button, [tabindex="0"]')
          ?.focus()
    }
  }, [])

  const end = (isWanted: boolean) => {
    // The field also gets a blur event when it is removed.
    if (hasEnded.current) return
    hasEnded.current = true
    const name = field.current!.value.trim()
    onEnd()
    if (isWanted && name !== '' && name !== initialValue) onRename(name)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Keeps keys from the window's shortcuts and from the surrounding row.
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter' || event.key === 'Escape') end(event.key === 'Enter')
  }
  return (
    <Input
      ref={field}
      aria-label={label}
      defaultValue={initialValue}
      className={cn('h-6 px-1.5', className)}
      onKeyDown={onKeyDown}
      onBlur={() => end(true)}
      onClick={event => event.stopPropagation()}
    />
  )
}

/** Returns all ancestors, the nearest first. */
function ancestors({ parentElement }: HTMLElement): HTMLElement[] {
  return parentElement ? [parentElement, ...ancestors(parentElement)] : []
}
