import type { ComponentProps } from 'react'

import { cn } from './cn.ts'

/** A small caption above a section. */
export function MicroLabel({ className, ...props }: ComponentProps<'span'>) {
  return <span data-slot="micro-label" className={cn('text-caption text-foreground-passive', className)} {...props} />
}
