import { cn } from '../../core/ui/index.ts'

/** A drawing in the colours of the theme. */
export function Drawing({ markup, className }: { markup: string; className?: string }) {
  return (
    <span
      aria-hidden
      className={cn('block overflow-hidden bg-background *:block *:w-full', className)}
      dangerouslySetInnerHTML={{ __html: markup }}
    />
  )
}
