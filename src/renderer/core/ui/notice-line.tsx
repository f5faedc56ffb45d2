import type { ReactNode } from 'react'

/** A line above a panel that says what is different there at the moment. A button goes last. */
export function NoticeLine({ children }: { children: ReactNode }) {
  return (
    <div role="status" className="flex shrink-0 items-center gap-3 border-b px-4 py-2 text-small text-foreground-muted">
      {children}
    </div>
  )
}
