import { Collapsible as BaseCollapsible } from '@base-ui/react/collapsible'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

export function Collapsible(props: PartProps<typeof BaseCollapsible.Root>) {
  return <BaseCollapsible.Root data-slot="collapsible" {...props} />
}

export function CollapsibleTrigger(props: PartProps<typeof BaseCollapsible.Trigger>) {
  return <BaseCollapsible.Trigger data-slot="collapsible-trigger" {...props} />
}

export function CollapsibleContent({ className, ...props }: PartProps<typeof BaseCollapsible.Panel>) {
  return (
    <BaseCollapsible.Panel
      data-slot="collapsible-content"
      className={cn(
        'h-(--collapsible-panel-height) overflow-hidden transition-[height] duration-(--motion-move) data-ending-style:h-0 data-starting-style:h-0',
        className,
      )}
      {...props}
    />
  )
}
