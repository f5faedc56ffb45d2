import { observer } from 'mobx-react-lite'

import { cn } from '../../core/ui/index.ts'
import { asProvisioned, type TaskStore } from '../../stores/tasks/index.ts'

/** "999", "1k": it stands in narrow rows. */
export function formatDiffLineCount(count: number): string {
  return count < 1000 ? String(count) : `${Math.floor(count / 1000)}k`
}

/** How many lines a live task has added and deleted that are not committed yet. */
export const TaskGitDiffStats = observer(({ task, className }: { task: TaskStore; className?: string }) => {
  const git = asProvisioned(task)?.workspace.git
  // After a failed look the counts may be old.
  if (!git || git.error !== undefined) return null
  const { totalLinesAdded: added, totalLinesDeleted: deleted } = git
  if (added === 0 && deleted === 0) return null
  return (
    <span
      role="img"
      aria-label={`${added} lines added, ${deleted} lines removed`}
      className={cn('shrink-0 text-caption font-normal whitespace-pre tabular-nums', className)}
    >
      {added > 0 && <span className="text-diff-added">+{formatDiffLineCount(added)}</span>}
      {added > 0 && deleted > 0 && ' '}
      {deleted > 0 && <span className="text-diff-deleted">-{formatDiffLineCount(deleted)}</span>}
    </span>
  )
})
