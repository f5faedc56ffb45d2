import { useRender } from '@base-ui/react/use-render'

import { cn } from './cn.ts'

const VARIANTS = {
  default: 'bg-accent-fill text-accent-foreground [a]:hover:bg-accent-fill-hover',
  secondary: 'bg-selected text-foreground-muted [a]:hover:text-foreground',
  destructive: 'bg-destructive-soft text-destructive [a]:hover:bg-destructive/20',
  outline: 'border-border-control text-foreground-muted [a]:hover:bg-hover',
  ghost: 'text-foreground-muted hover:bg-hover',
  link: 'text-accent underline-offset-2 hover:underline',
}

export type BadgeVariant = keyof typeof VARIANTS

export function badgeVariants({ variant = 'default' }: { variant?: BadgeVariant } = {}): string {
  return cn(
    'inline-flex h-4.5 min-w-4.5 shrink-0 items-center justify-center gap-1 rounded-full border border-transparent px-1.5 text-badge font-medium whitespace-nowrap tabular-nums transition-colors [&>svg]:pointer-events-none [&>svg]:size-3',
    VARIANTS[variant],
  )
}

export interface BadgeProps extends useRender.ComponentProps<'span'> {
  variant?: BadgeVariant
}

export function Badge({ variant = 'default', render, className, ...props }: BadgeProps) {
  return useRender({
    defaultTagName: 'span',
    render,
    props: {
      'data-slot': 'badge',
      'data-variant': variant,
      className: cn(badgeVariants({ variant }), className),
      ...props,
    },
  })
}
