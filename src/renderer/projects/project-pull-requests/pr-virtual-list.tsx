import { useVirtualizer } from '@tanstack/react-virtual'
import { ExternalLink, MessageSquareCode } from 'lucide-react'
import { memo, useEffect, useRef } from 'react'

import type { PullRequest } from '#shared/pull-requests.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { Button, IconButton, RelativeTime, withVisibleMarks } from '../../core/ui/index.ts'
import { PrMergeLine, PrNumberBadge, StatusIcon } from '../../parts/pull-request-marks/index.ts'
import { getPrNumber } from '../../stores/pull-requests/index.ts'

const ESTIMATED_ROW_HEIGHT = 56
const OVERSCAN_ROWS = 5

interface PrVirtualListProps {
  prs: PullRequest[]
  projectId: string
  hasNextPage: boolean
  isFetchingNextPage: boolean
  fetchNextPage: () => unknown
}

/** Loads the next page when the person scrolls near the end. */
export function PrVirtualList({ prs, projectId, hasNextPage, isFetchingNextPage, fetchNextPage }: PrVirtualListProps) {
  const list = useRef<HTMLDivElement>(null)
  const virtual = useVirtualizer({
    count: prs.length,
    getScrollElement: () => list.current,
    getItemKey: index => prs[index]!.url,
    estimateSize: () => ESTIMATED_ROW_HEIGHT,
    overscan: OVERSCAN_ROWS,
  })
  const rows = virtual.getVirtualItems()
  const isAtEnd = rows.at(-1)?.index === prs.length - 1
  useEffect(() => {
    if (isAtEnd && hasNextPage && !isFetchingNextPage) fetchNextPage()
  }, [isAtEnd, hasNextPage, isFetchingNextPage, fetchNextPage, prs.length])
  return (
    // The padding lets the last row be scrolled out from under the card.
    <div ref={list} className="-mx-2 min-h-0 flex-1 scrollbar-none overflow-y-auto pb-16">
      <ul aria-label="Pull requests" className="relative" style={{ height: virtual.getTotalSize() }}>
        {rows.map(({ index, start, key }) => (
          <li
            key={key}
            ref={virtual.measureElement}
            data-index={index}
            className="group/item absolute inset-x-0 top-0"
            style={{ translate: `0 ${start}px` }}
          >
            <PrRow pr={prs[index]!} projectId={projectId} />
            {index < prs.length - 1 && (
              <div className="absolute right-2 bottom-0 left-9 border-b group-focus-within/item:border-transparent group-hover/item:border-transparent" />
            )}
          </li>
        ))}
      </ul>
      {isFetchingNextPage && (
        <p role="status" className="py-2 text-center text-small text-foreground-passive">
          Loading more…
        </p>
      )}
    </div>
  )
}

const ON_HOVER =
  'opacity-0 transition-opacity group-focus-within/row:opacity-100 group-hover/row:opacity-100 finger:opacity-100'

const PrRow = memo(({ pr, projectId }: { pr: PullRequest; projectId: string }) => (
  <div className="group/row relative flex gap-3 rounded-control p-2 transition-colors hover:bg-hover">
    <StatusIcon status={pr.status} className="mt-0.5 size-4" />
    {/* The button on the right must not cover the title. */}
    <div className="min-w-0 flex-1 group-focus-within/row:pr-34 group-hover/row:pr-34 finger:pr-34">
      <div className="flex h-5 items-center gap-2">
        <span className="truncate font-medium">{withVisibleMarks(pr.title)}</span>
        <PrNumberBadge number={getPrNumber(pr) ?? 0} />
        <IconButton
          label="Open PR on github"
          size="icon-xs"
          className={ON_HOVER}
          onClick={() => void rpc.app.openExternal(pr.url)}
        >
          <ExternalLink className="size-3" />
        </IconButton>
        <RelativeTime
          value={pr.createdAt}
          compact
          className="ml-auto shrink-0 text-caption text-foreground-passive tabular-nums group-focus-within/row:hidden group-hover/row:hidden finger:hidden"
        />
      </div>
      <PrMergeLine pr={pr} />
    </div>
    <Button
      variant="outline"
      size="sm"
      className={`absolute top-1/2 right-2 -translate-y-1/2 ${ON_HOVER}`}
      onClick={() => showModal('taskModal', { projectId, strategy: 'from-pull-request', initialPR: pr })}
    >
      <MessageSquareCode /> Review in Task
    </Button>
  </div>
))
