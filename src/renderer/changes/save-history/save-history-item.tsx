import { Undo2 } from 'lucide-react'

import type { CommitEntry } from '#shared/git.ts'

import { cn, IconButton, RelativeTime, Spinner, withVisibleMarks } from '../../core/ui/index.ts'

interface SaveHistoryItemProps {
  commit: CommitEntry
  isFirst: boolean
  isLast: boolean
  isRestoring: boolean
  onRestore: () => void
}

export function SaveHistoryItem({ commit, isFirst, isLast, isRestoring, onRestore }: SaveHistoryItemProps) {
  const line = (isHidden: boolean) => <span className={cn('w-px flex-1 bg-border-control', isHidden && 'invisible')} />
  return (
    <div className="group/row flex h-full items-center gap-3 pr-2 pl-3 hover:bg-hover">
      <span aria-hidden className="flex h-full w-2 shrink-0 flex-col items-center">
        {line(isFirst)}
        <span className={cn('size-2 rounded-full', isFirst ? 'bg-accent' : 'bg-border-mark')} />
        {line(isLast)}
      </span>
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="truncate" title={commit.subject}>
          {withVisibleMarks(commit.subject)}
        </span>
        <span className="text-caption text-foreground-passive">
          <RelativeTime value={commit.date} compact /> · <span className="font-mono">{commit.hash.slice(0, 7)}</span>
        </span>
      </span>
      <IconButton
        label="Restore to this save"
        side="left"
        size="icon-xs"
        disabled={isRestoring}
        className={cn(
          !isRestoring && 'opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 finger:opacity-100',
        )}
        onClick={onRestore}
      >
        {isRestoring ? <Spinner size="sm" /> : <Undo2 />}
      </IconButton>
    </div>
  )
}
