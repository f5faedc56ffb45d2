import { observer } from 'mobx-react-lite'

import { cn } from '../../core/ui/index.ts'
import { asProvisioned, type TaskStore } from '../../stores/tasks/index.ts'

/** Returns a short text such as "999" or "1k" for narrow rows. */
export function formatDiffLineCount(count: number): string {
  return count < 1000 ? String(count) : `${Math.floor(count / 1000)}k`
}

/** The number of added and deleted lines in a live task's uncommitted changes. */
export const TaskGitDiffStats = observer(({ task, className }: { task: TaskStore; className?: string }) => {
  const git = asProvisioned(task)?.workspace.git
  // If the last status could not be read, the counts may be outdated.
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
