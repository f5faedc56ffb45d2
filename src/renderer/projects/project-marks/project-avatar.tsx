import { cn } from '../../core/ui/index.ts'

/** How many colours the style sheet has for avatars. */
const COLOURS = 12

/** Stays the same for ever, so that a project keeps its colour. */
export function hashString(text: string): number {
  let hash = 0
  for (let index = 0; index < text.length; index++) hash = (hash * 31 + text.charCodeAt(index)) | 0
  return Math.abs(hash)
}

export function getInitials(name: string): string {
  const [first, second] = name.split(/[\s\-_./]+/).filter(Boolean)
  if (first === undefined) return '?'
  return (second === undefined ? first.slice(0, 2) : first.slice(0, 1) + second.slice(0, 1)).toUpperCase()
}

interface ProjectAvatarProps {
  name: string
  /** The project's own picture, as an address. */
  logo?: string | null
  /** Sets its size, which is 16 px otherwise. */
  className?: string
}

/** A project's picture, else its initials on a colour of its own. The name stands beside it. */
export function ProjectAvatar({ name, logo, className }: ProjectAvatarProps) {
  const look = cn('size-4 shrink-0 rounded-chip select-none', className)
  if (logo) return <img src={logo} alt="" className={cn('object-cover', look)} />
  return (
    <span
      aria-hidden
      // Part of the picture and not of the page's text, so that a search or a copied row holds the name once.
      data-initials={getInitials(name || '?')}
      style={{ background: `var(--color-avatar-${hashString(name) % COLOURS})` }}
      className={cn(
        '@container inline-flex items-center justify-center font-medium text-accent-foreground before:text-[max(8px,38cqw)] before:leading-none before:content-[attr(data-initials)]',
        look,
      )}
    />
  )
}
