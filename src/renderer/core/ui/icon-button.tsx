import type { ReactNode } from 'react'

import { useAriaShortcut, type ShortcutKey } from '../shortcuts/index.ts'
import { Button, type ButtonProps } from './button.tsx'
import { HotkeyKeys, ShortcutHint } from './kbd.tsx'
import type { Placement } from './popup.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

export interface IconButtonProps extends ButtonProps {
  /** Its name, which is also its tooltip. */
  label: string
  /** Shown behind the label. */
  shortcut?: ShortcutKey
  /** Keys that do the same where it stands, also shown there. */
  hotkey?: string
  side?: Placement['side']
  children: ReactNode
}

/** A button that shows an icon alone, and therefore says its name. */
export function IconButton({
  label,
  shortcut,
  hotkey,
  side = 'bottom',
  variant = 'ghost',
  size = 'icon-sm',
  ...props
}: IconButtonProps) {
  const keys = useAriaShortcut(shortcut)
  return (
    <Tooltip>
      <TooltipTrigger
        render={<Button variant={variant} size={size} aria-label={label} aria-keyshortcuts={keys} {...props} />}
      />
      <TooltipContent side={side}>
        {label}
        {shortcut && <ShortcutHint settingsKey={shortcut} />}
        {hotkey && <HotkeyKeys hotkey={hotkey} className="text-caption" />}
      </TooltipContent>
    </Tooltip>
  )
}
