import type { ReactNode } from 'react'

import { useAriaShortcut, type ShortcutKey } from '../shortcuts/index.ts'
import { Button, type ButtonProps } from './button.tsx'
import { HotkeyKeys, ShortcutHint } from './kbd.tsx'
import type { Placement } from './popup.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

export interface IconButtonProps extends ButtonProps {
  /** The accessible name, also shown as the tooltip. */
  label: string
  /** Shown as the tooltip instead of the label. */
  tooltip?: ReactNode
  /** Shown after the label in the tooltip. */
  shortcut?: ShortcutKey
  /** A key that does the same while the surrounding element has the focus. Also shown in the tooltip. */
  hotkey?: string
  side?: Placement['side']
  children: ReactNode
}

/** A button with only an icon, which therefore needs a label. */
export function IconButton({
  label,
  tooltip = label,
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
        {tooltip}
        {shortcut && <ShortcutHint settingsKey={shortcut} />}
        {hotkey && <HotkeyKeys hotkey={hotkey} className="text-caption" />}
      </TooltipContent>
    </Tooltip>
  )
}
