import { useEffect, useRef, type KeyboardEvent } from 'react'

import { cn, Input } from '../../core/ui/index.ts'

interface RenameFieldProps {
  /** What is renamed. */
  label: string
  initialValue: string
  /** Called with another name, without blanks around it. */
  onRename: (name: string) => void
  /** The field is no longer wanted, whatever became of it. */
  onEnd: () => void
  className?: string
}

/** Takes the place of a name. Enter and a press elsewhere rename, Escape does not. */
export function RenameField({ label, initialValue, onRename, onEnd, className }: RenameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const hasEnded = useRef(false)
  useEffect(() => {
    const before = document.activeElement
    const places = ancestors(field.current!)
    // A menu that led here gives the focus back first.
    const frame = requestAnimationFrame(() => requestAnimationFrame(() => field.current?.select()))
    return () => {
      cancelAnimationFrame(frame)
      if (document.activeElement !== document.body) return
      if (before instanceof HTMLElement && before !== document.body && before.isConnected) before.focus()
      // The field stood in the place of what had the focus, and now there is another one.
      else
        places
          .find(place => place.isConnected)
          ?.querySelector<HTMLElement>('button, [tabindex="0"]')
          ?.focus()
    }
  }, [])

  const end = (isWanted: boolean) => {
    // It loses the focus once more when it goes.
    if (hasEnded.current) return
    hasEnded.current = true
    const name = field.current!.value.trim()
    onEnd()
    if (isWanted && name !== '' && name !== initialValue) onRename(name)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Neither a shortcut nor the row around it is meant.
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

/** From the nearest one. */
function ancestors({ parentElement }: HTMLElement): HTMLElement[] {
  return parentElement ? [parentElement, ...ancestors(parentElement)] : []
}
