import { useVirtualizer } from '@tanstack/react-virtual'
import { observer } from 'mobx-react-lite'
import { useRef } from 'react'

import type { CommitEntry } from '#shared/git.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import {
  Button,
  cn,
  EmptyState,
  FailedState,
  ListSkeleton,
  RelativeTime,
  withVisibleMarks,
} from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'
import { usePrCommits } from './use-pr-commits.ts'

const ROW_HEIGHT = 43
const OVERSCAN_ROWS = 5

/** Lists the commits of a pull request. */
export const PrCommitsList = observer(({ pr }: { pr: PullRequest }) => {
  const query = usePrCommits(useProvisionedTask(), pr)
  const { data, error, isLoading, hasNextPage, isFetchingNextPage, fetchNextPage, refetch } = query
  const commits = data?.pages.flatMap(page => page.commits) ?? []
  const list = useRef<HTMLDivElement>(null)
  const virtual = useVirtualizer({
    count: commits.length,
    getScrollElement: () => list.current,
    getItemKey: index => commits[index]!.hash,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN_ROWS,
  })
  if (isLoading) return <ListSkeleton rowClassName="h-[43px]" />
  if (commits.length === 0 && error)
    return <FailedState label="Failed to load commits" description={error.message} onRetry={() => void refetch()} />
  if (commits.length === 0) return <EmptyState label="No commits" description="No commits available" />
  return (
    <div ref={list} className="h-full scrollbar-slim overflow-x-hidden overflow-y-auto">
      <ol aria-label="Commits" className="relative" style={{ height: virtual.getTotalSize() }}>
        {virtual.getVirtualItems().map(({ index, start, key }) => (
          <li key={key} className="absolute inset-x-0 top-0" style={{ height: ROW_HEIGHT, translate: `0 ${start}px` }}>
            <CommitItem commit={commits[index]!} isFirst={index === 0} isLast={index === commits.length - 1} />
          </li>
        ))}
      </ol>
      {hasNextPage && (
        <Button
          variant="ghost"
          size="xs"
          className="mx-auto my-1 flex"
          disabled={isFetchingNextPage}
          onClick={() => void fetchNextPage()}
        >
          {isFetchingNextPage ? 'Loading…' : 'Load more'}
        </Button>
      )}
    </div>
  )
})

interface CommitItemProps {
  commit: CommitEntry
  isFirst: boolean
  isLast: boolean
}

function CommitItem({ commit: { subject, author, date, hash }, isFirst, isLast }: CommitItemProps) {
  return (
    <div className="flex h-full gap-3 pr-1.5 pl-3">
      <span aria-hidden className="flex w-3.5 shrink-0 flex-col items-center">
        <span className={cn('w-px flex-1 bg-border', isFirst && 'invisible')} />
        <span className="size-[7px] rounded-full border border-border-mark" />
        <span className={cn('w-px flex-1 bg-border', isLast && 'invisible')} />
      </span>
      <div className="flex min-w-0 flex-1 flex-col justify-center">
        <span className="truncate" title={subject}>
          {withVisibleMarks(subject)}
        </span>
        <span className="flex min-w-0 gap-1 text-caption whitespace-nowrap text-foreground-passive">
          <span className="truncate">{author}</span>·<RelativeTime value={date} compact />·
          <span className="font-mono">{hash.slice(0, 7)}</span>
        </span>
      </div>
    </div>
  )
}
