import { cn } from '../../core/ui/index.ts'

export interface AgentLogoProps {
  logo: string
  /** Empty where the name stands beside it. */
  alt: string
  /** Without it, the logo's text tells. */
  isSvg?: boolean
  invertInDark?: boolean
  grayscale?: boolean
  className?: string
}

/** `<AgentLogo {...agentConfig.claude} />` */
export function AgentLogo({
  logo,
  alt,
  isSvg = logo.trimStart().startsWith('<svg'),
  invertInDark = false,
  grayscale = false,
  className,
}: AgentLogoProps) {
  const look = cn('size-4 shrink-0', grayscale && 'grayscale', className)
  if (!isSvg) return <img src={logo} alt={alt} className={cn('object-contain', invertInDark && 'dark:invert', look)} />
  return (
    <span
      role={alt ? 'img' : undefined}
      aria-label={alt || undefined}
      aria-hidden={alt === ''}
      className={cn(
        // Menus and buttons give their icons a size and a colour.
        'inline-block text-foreground *:size-full! *:text-inherit! dark:[&_[fill]]:fill-current dark:[&_[stroke]]:stroke-current',
        look,
      )}
      dangerouslySetInnerHTML={{ __html: logo }}
    />
  )
}
