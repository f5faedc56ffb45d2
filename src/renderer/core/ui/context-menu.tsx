import { ContextMenu as BaseContextMenu } from '@base-ui/react/context-menu'
import type { ComponentProps } from 'react'

import { cn } from './cn.ts'
import { DropdownMenuItem, DropdownMenuSeparator, MENU } from './dropdown-menu.tsx'
import type { PartProps } from './part.ts'
import { LAYER, type Placement } from './popup.ts'
import { useQuickReturn } from './use-quick-return.ts'

export function ContextMenu({ onOpenChange, ...props }: ComponentProps<typeof BaseContextMenu.Root>) {
  return <BaseContextMenu.Root {...props} onOpenChange={useQuickReturn(onOpenChange, 'before')} />
}

export function ContextMenuTrigger({ className, ...props }: PartProps<typeof BaseContextMenu.Trigger>) {
  return (
    <BaseContextMenu.Trigger data-slot="context-menu-trigger" className={cn('select-none', className)} {...props} />
  )
}

export function ContextMenuContent({
  side = 'right',
  sideOffset = 0,
  align = 'start',
  alignOffset = 4,
  className,
  ...props
}: PartProps<typeof BaseContextMenu.Popup> & Placement) {
  return (
    <BaseContextMenu.Portal>
      <BaseContextMenu.Positioner
        side={side}
        sideOffset={sideOffset}
        align={align}
        alignOffset={alignOffset}
        className={LAYER}
      >
        <BaseContextMenu.Popup
          data-slot="context-menu-content"
          className={cn(MENU, 'min-w-36', className)}
          {...props}
        />
      </BaseContextMenu.Positioner>
    </BaseContextMenu.Portal>
  )
}

export function ContextMenuItem(props: ComponentProps<typeof DropdownMenuItem>) {
  return <DropdownMenuItem data-slot="context-menu-item" {...props} />
}

export function ContextMenuSeparator(props: ComponentProps<typeof DropdownMenuSeparator>) {
  return <DropdownMenuSeparator data-slot="context-menu-separator" {...props} />
}
