import { cn } from '../../core/ui/index.ts'

export interface AgentLogoProps {
  logo: string
  /** Empty if the name is shown beside the logo. */
  alt: string
  /** By default, this is detected from the text of the logo. */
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
        // Overrides the size and colour that menus and buttons set for their icons.
        'inline-block text-foreground *:size-full! *:text-inherit! dark:[&_[fill]]:fill-current dark:[&_[stroke]]:stroke-current',
        look,
      )}
      dangerouslySetInnerHTML={{ __html: logo }}
    />
  )
}
