import { Toggle as BaseToggle } from '@base-ui/react/toggle'
import { ToggleGroup as BaseToggleGroup } from '@base-ui/react/toggle-group'
import { createContext, use, useMemo } from 'react'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

const VARIANTS = {
  default: '',
  outline: 'border border-border-control',
}

const SIZES = {
  default: 'h-8 min-w-8 px-2',
  sm: 'h-7 min-w-7 px-2 text-small',
  xs: 'h-6 min-w-6 px-1.5 text-small',
  'icon-sm': 'size-7',
  'icon-xs': 'size-6',
}

export type ToggleVariant = keyof typeof VARIANTS
export type ToggleSize = keyof typeof SIZES

export function toggleVariants({
  variant = 'default',
  size = 'default',
}: { variant?: ToggleVariant; size?: ToggleSize } = {}): string {
  return cn(
    'inline-flex shrink-0 items-center justify-center gap-1.5 rounded-control whitespace-nowrap text-foreground-muted transition-colors select-none',
    'hover:text-foreground disabled:pointer-events-none disabled:opacity-50 data-pressed:bg-selected data-pressed:text-foreground',
    "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-3.5",
    VARIANTS[variant],
    SIZES[size],
  )
}

export interface ToggleProps extends PartProps<typeof BaseToggle> {
  variant?: ToggleVariant
  size?: ToggleSize
}

export function Toggle({ variant = 'default', size = 'default', className, ...props }: ToggleProps) {
  return <BaseToggle data-slot="toggle" className={cn(toggleVariants({ variant, size }), className)} {...props} />
}

interface ToggleGroupOptions {
  variant?: ToggleVariant
  size?: ToggleSize
  spacing: number
  orientation: 'horizontal' | 'vertical'
}

export const ToggleGroupContext = createContext<ToggleGroupOptions>({ spacing: 0, orientation: 'horizontal' })

export interface ToggleGroupProps extends PartProps<typeof BaseToggleGroup<string>>, Partial<ToggleGroupOptions> {
  orientation?: 'horizontal' | 'vertical'
}

/** A segmented control. `value` is an array of the pressed items, even where only one can be pressed. */
export function ToggleGroup({
  variant,
  size,
  spacing = 0,
  orientation = 'horizontal',
  className,
  style,
  ...props
}: ToggleGroupProps) {
  const options = useMemo(() => ({ variant, size, spacing, orientation }), [variant, size, spacing, orientation])
  return (
    <ToggleGroupContext value={options}>
      <BaseToggleGroup
        data-slot="toggle-group"
        data-variant={variant}
        data-size={size}
        data-spacing={spacing}
        data-horizontal={orientation === 'horizontal' ? '' : undefined}
        data-vertical={orientation === 'vertical' ? '' : undefined}
        orientation={orientation}
        className={cn(
          // The border is drawn over the items, which therefore fill the whole height.
          'relative inline-flex h-8 w-fit shrink-0 overflow-hidden rounded-control bg-control after:pointer-events-none after:absolute after:inset-0 after:rounded-[inherit] after:border after:border-border-control data-vertical:h-auto data-vertical:flex-col',
          'data-vertical:data-size:h-auto data-[size$=sm]:h-7 data-[size$=xs]:h-6',
          className,
        )}
        style={{ gap: spacing * 4, ...style }}
        {...props}
      />
    </ToggleGroupContext>
  )
}

export function ToggleGroupItem({ variant = 'default', size = 'default', className, ...props }: ToggleProps) {
  const group = use(ToggleGroupContext)
  const look = { variant: group.variant ?? variant, size: group.size ?? size }
  return (
    <BaseToggle
      data-slot="toggle-group-item"
      data-variant={look.variant}
      data-size={look.size}
      data-spacing={group.spacing}
      className={cn(
        toggleVariants(look),
        'min-h-0 border-0 focus-visible:-outline-offset-2 in-data-horizontal:h-full',
        group.spacing === 0 &&
          'rounded-none px-2 in-data-horizontal:first:rounded-l-control in-data-horizontal:last:rounded-r-control in-data-vertical:first:rounded-t-control in-data-vertical:last:rounded-b-control',
        className,
      )}
      {...props}
    />
  )
}
