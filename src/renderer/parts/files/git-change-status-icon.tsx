import { SquareArrowRight, SquareDot, SquareMinus, SquarePlus, SquareX, type LucideIcon } from 'lucide-react'

import type { ChangeStatus } from '#shared/git.ts'

import { cn } from '../../core/ui/index.ts'

const ICONS: Partial<Record<string, { Icon: LucideIcon; colour: string }>> = {
  added: { Icon: SquarePlus, colour: 'text-diff-added' },
  modified: { Icon: SquareDot, colour: 'text-diff-modified' },
  deleted: { Icon: SquareMinus, colour: 'text-diff-deleted' },
  renamed: { Icon: SquareArrowRight, colour: 'text-diff-renamed' },
  conflicted: { Icon: SquareX, colour: 'text-diff-conflicted' },
} satisfies Record<ChangeStatus, { Icon: LucideIcon; colour: string }>

/** The icon for a file's git status. Renders nothing for an unknown status. */
export function GitChangeStatusIcon({ status, className }: { status: string; className?: string }) {
  const mark = ICONS[status]
  if (!mark) return null
  return <mark.Icon role="img" aria-label={status} className={cn('size-3.5 shrink-0', mark.colour, className)} />
}
