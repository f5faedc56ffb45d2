import type { ComponentProps } from 'react'

import { cn } from './cn.ts'

const VARIANTS = {
  default: '',
  destructive: 'border-destructive/40 text-destructive *:data-[slot=alert-description]:text-destructive/90',
}

export type AlertVariant = keyof typeof VARIANTS

export function alertVariants({ variant = 'default' }: { variant?: AlertVariant } = {}): string {
  return cn(
    'relative grid w-full gap-x-2 rounded-panel border border-border-control p-3 has-data-[slot=alert-action]:pr-18 has-[>svg:first-child]:grid-cols-[auto_1fr] [&>svg]:row-span-2 [&>svg]:mt-0.5 [&>svg]:size-4',
    VARIANTS[variant],
  )
}

export interface AlertProps extends ComponentProps<'div'> {
  variant?: AlertVariant
}

export function Alert({ variant = 'default', className, ...props }: AlertProps) {
  return <div role="alert" data-slot="alert" className={cn(alertVariants({ variant }), className)} {...props} />
}

export function AlertTitle({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="alert-title" className={cn('min-w-0 font-medium', className)} {...props} />
}

export function AlertDescription({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="alert-description"
      className={cn(
        'min-w-0 text-small text-foreground-muted [&_a]:underline [&_a]:underline-offset-3 [&_p:not(:last-child)]:mb-4',
        className,
      )}
      {...props}
    />
  )
}
