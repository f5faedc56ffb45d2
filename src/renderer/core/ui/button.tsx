import { Button as BaseButton } from '@base-ui/react/button'

import { cn } from './cn.ts'
import type { PartProps } from './part.ts'

const VARIANTS = {
  /** The main action. Use at most one on a screen or dialog. */
  default:
    'bg-accent-fill text-accent-foreground not-disabled:hover:bg-accent-fill-hover **:data-[slot=kbd]:bg-transparent **:data-[slot=kbd]:text-inherit **:data-[slot=kbd]:inset-ring **:data-[slot=kbd]:inset-ring-accent-foreground/40',
  outline:
    'border-border-control bg-control hover:bg-control-hover aria-expanded:bg-control-hover data-pressed:bg-control-hover',
  secondary: 'bg-selected text-foreground-muted hover:text-foreground aria-expanded:text-foreground',
  ghost:
    'font-normal text-foreground-muted hover:bg-hover hover:text-foreground aria-expanded:bg-selected aria-expanded:text-foreground',
  destructive:
    'border-destructive/40 bg-destructive-soft text-destructive hover:border-destructive **:data-[slot=kbd]:bg-transparent **:data-[slot=kbd]:text-inherit **:data-[slot=kbd]:inset-ring **:data-[slot=kbd]:inset-ring-destructive/40',
  link: 'px-0 text-accent underline-offset-3 hover:underline',
}

const SIZES = {
  default: 'h-8 gap-2 px-3',
  xs: "h-6 gap-1 px-2 text-small [&_svg:not([class*='size-'])]:size-3",
  sm: 'h-7 gap-1.5 px-2',
  lg: 'h-10 gap-2 px-4',
  icon: 'size-9',
  'icon-xs': "size-6 [&_svg:not([class*='size-'])]:size-3",
  'icon-sm': 'size-8',
  'icon-lg': 'size-10',
}

export type ButtonVariant = keyof typeof VARIANTS
export type ButtonSize = keyof typeof SIZES

export function buttonVariants({
  variant = 'default',
  size = 'default',
}: { variant?: ButtonVariant; size?: ButtonSize } = {}): string {
  return cn(
    'inline-flex shrink-0 items-center justify-center rounded-control border border-transparent font-medium whitespace-nowrap transition-colors select-none',
    'disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-destructive aria-invalid:inset-ring aria-invalid:inset-ring-destructive',
    "[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4",
    SIZES[size],
    VARIANTS[variant],
  )
}

export interface ButtonProps extends PartProps<typeof BaseButton> {
  variant?: ButtonVariant
  size?: ButtonSize
}

export function Button({ variant = 'default', size = 'default', className, ...props }: ButtonProps) {
  return (
    <BaseButton
      data-slot="button"
      data-variant={variant}
      data-size={size}
      className={cn(buttonVariants({ variant, size }), className)}
      {...props}
    />
  )
}
