import { Popover as BasePopover } from '@base-ui/react/popover'
import type { ComponentProps, RefObject } from 'react'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'
import { LAYER, POPUP, type Placement } from './popup.ts'

export function Popover(props: ComponentProps<typeof BasePopover.Root>) {
  return <BasePopover.Root {...props} />
}

export function PopoverTrigger(props: PartProps<typeof BasePopover.Trigger>) {
  return <BasePopover.Trigger data-slot="popover-trigger" {...props} />
}

interface PopoverContentProps extends PartProps<typeof BasePopover.Popup>, Placement {
  /** The element beside which it opens, if not the trigger. */
  anchor?: RefObject<Element | null>
}

export function PopoverContent({
  anchor,
  side = 'bottom',
  sideOffset = 4,
  align = 'center',
  alignOffset = 0,
  className,
  ...props
}: PopoverContentProps) {
  return (
    <BasePopover.Portal>
      <BasePopover.Positioner
        anchor={anchor}
        side={side}
        sideOffset={sideOffset}
        align={align}
        alignOffset={alignOffset}
        className={LAYER}
      >
        <BasePopover.Popup
          data-slot="popover-content"
          className={cn(
            POPUP,
            'flex max-h-(--available-height) w-72 max-w-(--available-width) flex-col gap-4 overflow-y-auto p-4',
            className,
          )}
          {...props}
        />
      </BasePopover.Positioner>
    </BasePopover.Portal>
  )
}
