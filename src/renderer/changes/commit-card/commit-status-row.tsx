import { Check } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { Button, Spinner } from '../../core/ui/index.ts'
import { useProvisionedTask } from '../../parts/task-context/index.ts'

const LABELS = {
  committing: 'Committing…',
  'commit-only-done': 'Committed',
  committed: 'Committed',
  pushing: 'Pushing…',
  pushed: 'Pushed',
}

/** Shows the progress of a commit, and nothing if none is running. */
export const CommitStatusRow = observer(() => {
  const { commit } = useProvisionedTask().taskView.diffView
  const { phase } = commit
  if (phase === 'idle') return null
  const isRunning = phase === 'committing' || phase === 'pushing'
  return (
    <p role="status" className="flex h-7 w-full items-center justify-center gap-2 text-foreground-muted">
      {isRunning ? <Spinner size="sm" /> : <Check aria-hidden className="size-4 text-status-completed" />}
      {LABELS[phase]}
      {isRunning && (
        <Button variant="ghost" size="xs" className="animate-late" onClick={() => commit.cancel()}>
          Cancel
        </Button>
      )}
    </p>
  )
})
