import { CircleAlert, CircleCheck, RotateCcw, X } from 'lucide-react'
import { observer } from 'mobx-react-lite'
import { useEffect } from 'react'

import type { PrSyncProgress } from '#shared/events.ts'

import { Button, IconButton, Spinner, SyncStatusCard } from '../../core/ui/index.ts'
import { getPrSyncStore } from '../../stores/app-state/index.ts'

const KIND_LABELS: Record<PrSyncProgress['kind'], string> = {
  full: 'Full sync',
  incremental: 'Incremental sync',
  single: 'Single PR',
}

const SUCCESS_SHOWN_MS = 1000

/** Shows the progress and the result of syncing a repository's pull requests. It floats over the list. */
export const PrSyncStatusCard = observer(
  ({ projectId, repositoryUrl }: { projectId: string; repositoryUrl: string }) => {
    const store = getPrSyncStore(projectId)
    const state = store?.getState(repositoryUrl)
    const isDone = state?.status === 'done'
    useEffect(() => {
      if (!isDone) return undefined
      const timer = setTimeout(() => store?.clear(repositoryUrl), SUCCESS_SHOWN_MS)
      return () => clearTimeout(timer)
    }, [isDone, store, repositoryUrl])

    if (!store || !state) return null
    const { status, kind, synced = 0, total = 0, error = 'Unknown error' } = state
    const label = KIND_LABELS[kind]
    const action = (name: string, onClick: () => void) => (
      <Button variant="ghost" size="xs" onClick={onClick}>
        {name}
      </Button>
    )
    if (status === 'done')
      return <SyncStatusCard icon={<CircleCheck className="size-4 text-status-completed" />} content="Sync complete" />
    if (status === 'running')
      return (
        <SyncStatusCard
          icon={<Spinner size="sm" />}
          label={label}
          content={total > 0 ? `Syncing PRs: ${synced} / ${total}` : 'Syncing PRs…'}
          actions={action('Cancel', () => store.cancel(repositoryUrl))}
        />
      )
    if (status === 'cancelled')
      return (
        <SyncStatusCard
          icon={<RotateCcw className="size-4 text-foreground-passive" />}
          label={label}
          content="Sync cancelled"
          actions={action('Resume', () => store.retry())}
        />
      )
    return (
      <SyncStatusCard
        icon={<CircleAlert className="size-4 shrink-0 text-destructive" />}
        label={<span className="font-medium text-destructive">Sync failed</span>}
        content={<span title={error}>{error}</span>}
        actions={
          <>
            {action('Retry', () => store.retry())}
            <IconButton label="Dismiss" size="icon-xs" onClick={() => store.clear(repositoryUrl)}>
              <X />
            </IconButton>
          </>
        }
      />
    )
  },
)
