import type { ComponentProps } from 'react'

import { cn } from './cn.ts'

/** The small caption over a section. */
export function MicroLabel({ className, ...props }: ComponentProps<'span'>) {
  return <span data-slot="micro-label" className={cn('text-caption text-foreground-passive', className)} {...props} />
}
