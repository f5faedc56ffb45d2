import type { ComponentProps } from 'react'

import { hotkeyCaps, useHotkeys, type ShortcutKey } from '../shortcuts/index.ts'
import { cn } from './cn.ts'

export function Kbd({ className, ...props }: ComponentProps<'kbd'>) {
  return (
    <kbd
      data-slot="kbd"
      className={cn(
        'pointer-events-none inline-flex h-4 min-w-4 items-center justify-center gap-1 rounded-chip bg-selected px-1 font-sans text-caption font-medium text-foreground-muted select-none [&_svg]:size-3',
        className,
      )}
      {...props}
    />
  )
}

export function KbdGroup({ className, ...props }: ComponentProps<'kbd'>) {
  return <kbd data-slot="kbd-group" className={cn('inline-flex items-center gap-1', className)} {...props} />
}

/** Shows the key caps of a hotkey as the current system writes them. */
export function HotkeyKeys({ hotkey, className }: { hotkey: string; className?: string }) {
  return (
    <KbdGroup className={className}>
      {hotkeyCaps(hotkey).map(cap => (
        <Kbd key={cap}>{cap}</Kbd>
      ))}
    </KbdGroup>
  )
}

/**
 * Shows the hotkey that runs a shortcut where the focus is, or nothing if there is none. It is hidden from screen readers.
 */
export function ShortcutHint({ settingsKey, className }: { settingsKey: ShortcutKey; className?: string }) {
  const hotkey = useHotkeys()(settingsKey)
  if (!hotkey) return null
  return (
    <span
      aria-hidden
      data-slot="shortcut-hint"
      className={cn('inline-flex items-center gap-1 text-caption', className)}
    >
      <HotkeyKeys hotkey={hotkey} />
    </span>
  )
}
