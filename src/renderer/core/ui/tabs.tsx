import { Tabs as BaseTabs } from '@base-ui/react/tabs'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

export const Tabs = BaseTabs.Root

/** Usually at the start of a line with a border, which the mark of the current tab covers. */
export function TabsList({ className, ...props }: PartProps<typeof BaseTabs.List>) {
  return <BaseTabs.List data-slot="tabs-list" className={cn('flex shrink-0 gap-5', className)} {...props} />
}

export function TabsTab({ className, ...props }: PartProps<typeof BaseTabs.Tab>) {
  return (
    <BaseTabs.Tab
      data-slot="tabs-tab"
      className={cn(
        'relative flex h-11 items-center gap-2 whitespace-nowrap text-foreground-muted transition-colors select-none hover:text-foreground data-active:text-foreground data-active:after:absolute data-active:after:inset-x-0 data-active:after:-bottom-px data-active:after:h-0.5 data-active:after:rounded-full data-active:after:bg-foreground',
        className,
      )}
      {...props}
    />
  )
}

/** The Tab key goes on to what is in the panel. */
export function TabsPanel({ className, ...props }: PartProps<typeof BaseTabs.Panel>) {
  return (
    <BaseTabs.Panel
      data-slot="tabs-panel"
      tabIndex={-1}
      className={cn('flex min-h-0 flex-1 flex-col outline-none', className)}
      {...props}
    />
  )
}
