import { GitBranch } from 'lucide-react'

import { parseGitHubRepository } from '#shared/github-repository.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { cn, Tooltip, TooltipContent, TooltipTrigger } from '../../core/ui/index.ts'

const ACTIONS: Record<PullRequest['status'], string> = {
  open: 'wants to merge into',
  merged: 'merged into',
  closed: 'was closed without merging into',
}

export function getPrMergeLineActionText(status: PullRequest['status']): string {
  return ACTIONS[status]
}

/** A branch and whose it is. */
export function PrBranchBadge({
  owner = '',
  branch,
  className,
}: {
  owner?: string
  branch: string
  className?: string
}) {
  return (
    <Tooltip>
      <TooltipTrigger
        render={
          <span
            className={cn(
              'inline-flex h-5 min-w-0 items-center gap-1 rounded-chip bg-hover px-1.5 font-mono text-caption text-foreground-muted',
              className,
            )}
          />
        }
      >
        <GitBranch className="size-3 shrink-0" />
        {/* The branch is what people look for, so its owner is cut first. */}
        <span className="min-w-5 shrink-99999 truncate text-foreground-passive">{owner}:</span>
        <span className="-ml-1 truncate">{branch}</span>
      </TooltipTrigger>
      <TooltipContent className="font-mono wrap-anywhere">
        {owner}:{branch}
      </TooltipContent>
    </Tooltip>
  )
}

type PrMergeLineProps = {
  pr: Pick<PullRequest, 'author' | 'status' | 'repositoryUrl' | 'baseRefName' | 'headRepositoryUrl' | 'headRefName'>
  className?: string
}

/** Who wants to merge which branch into which. */
export function PrMergeLine({ pr, className }: PrMergeLineProps) {
  const author = pr.author?.userName
  const ownerOf = (url: string) => parseGitHubRepository(url)?.owner
  return (
    <div
      className={cn('flex min-w-0 items-center gap-1 text-small whitespace-nowrap text-foreground-passive', className)}
    >
      {author && <span className="truncate font-medium text-foreground-muted">{author}</span>}
      <span className="shrink-0">{getPrMergeLineActionText(pr.status)}</span>
      <PrBranchBadge owner={ownerOf(pr.repositoryUrl)} branch={pr.baseRefName} />
      <span className="shrink-0">from</span>
      <PrBranchBadge owner={ownerOf(pr.headRepositoryUrl) ?? author} branch={pr.headRefName} />
    </div>
  )
}
