import { Toggle as BaseToggle } from '@base-ui/react/toggle'
import { ToggleGroup as BaseToggleGroup } from '@base-ui/react/toggle-group'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

/** Choices that can be combined. They take several lines if necessary. `value` lists the chosen ones. */
export function Chips({ className, ...props }: PartProps<typeof BaseToggleGroup<string>>) {
  return <BaseToggleGroup multiple data-slot="chips" className={cn('flex flex-wrap gap-1.5', className)} {...props} />
}

export function Chip({ className, ...props }: PartProps<typeof BaseToggle<string>>) {
  return (
    <BaseToggle
      data-slot="chip"
      className={cn(
        'inline-flex h-7 max-w-full min-w-0 items-center gap-2 rounded-control border border-border-control bg-control px-2.5 text-foreground-muted transition-colors select-none hover:bg-control-hover hover:text-foreground disabled:pointer-events-none disabled:opacity-50 data-pressed:border-accent data-pressed:bg-accent-soft data-pressed:text-foreground',
        className,
      )}
      {...props}
    />
  )
}
