import { GitMerge, GitPullRequest, GitPullRequestClosed, type LucideIcon } from 'lucide-react'

import type { PullRequest } from '#shared/pull-requests.ts'

import { cn, Tooltip, TooltipContent, TooltipTrigger } from '../../core/ui/index.ts'

const STATES: Record<PullRequest['status'], { label: string; Icon: LucideIcon; colour: string }> = {
  open: { label: 'Open', Icon: GitPullRequest, colour: 'text-pr-open' },
  merged: { label: 'Merged', Icon: GitMerge, colour: 'text-pr-merged' },
  closed: { label: 'Closed', Icon: GitPullRequestClosed, colour: 'text-pr-closed' },
}

interface StatusIconProps {
  status: PullRequest['status']
  className?: string
  disableTooltip?: boolean
}

/** The icon for an open, merged or closed pull request. */
export function StatusIcon({ status, className, disableTooltip = false }: StatusIconProps) {
  const { label, Icon, colour } = STATES[status]
  const icon = <Icon role="img" aria-label={label} className={cn('size-3.5 shrink-0', colour, className)} />
  if (disableTooltip) return icon
  return (
    <Tooltip>
      <TooltipTrigger render={icon} />
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
