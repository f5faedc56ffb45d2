import type { ReactNode } from 'react'

import { cn } from '../../../src/renderer/core/ui/index.ts'

export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <h2 className="mb-0.5 text-small text-foreground-passive">{title}</h2>
      {children}
    </section>
  )
}

export function Row({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={cn('flex flex-wrap items-center gap-2', className)}>{children}</div>
}
