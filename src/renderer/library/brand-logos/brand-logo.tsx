import { cn } from '../../core/ui/index.ts'

/** A logo in the colour of the text, without a name, because that is shown beside it. */
export function BrandLogo({ svg, className }: { svg: string; className?: string }) {
  return (
    <span
      aria-hidden
      className={cn('block size-5 shrink-0 text-foreground *:size-full *:fill-current', className)}
      dangerouslySetInnerHTML={{ __html: svg }}
    />
  )
}
