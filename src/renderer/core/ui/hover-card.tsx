import { PreviewCard } from '@base-ui/react/preview-card'
import type { ComponentProps } from 'react'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'
import { LAYER, POPUP, type Placement } from './popup.ts'

/** Shows details while the pointer rests on something. Keyboard users must find the same details elsewhere. */
export function HoverCard(props: ComponentProps<typeof PreviewCard.Root>) {
  return <PreviewCard.Root {...props} />
}

export function HoverCardTrigger(props: PartProps<typeof PreviewCard.Trigger>) {
  return <PreviewCard.Trigger data-slot="hover-card-trigger" {...props} />
}

export function HoverCardContent({
  side = 'right',
  sideOffset = 8,
  align = 'start',
  alignOffset = 0,
  className,
  ...props
}: PartProps<typeof PreviewCard.Popup> & Placement) {
  return (
    <PreviewCard.Portal>
      <PreviewCard.Positioner
        side={side}
        sideOffset={sideOffset}
        align={align}
        alignOffset={alignOffset}
        className={LAYER}
      >
        <PreviewCard.Popup
          data-slot="hover-card-content"
          className={cn(POPUP, 'max-w-(--available-width) p-4', className)}
          {...props}
        />
      </PreviewCard.Positioner>
    </PreviewCard.Portal>
  )
}
