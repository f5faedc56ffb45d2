import { CircleAlert, CircleCheck, Clock, LoaderCircle, type LucideIcon } from 'lucide-react'
import { useState } from 'react'

import type { AutomationRun, AutomationRunStatus } from '#shared/automations.ts'

import { cn, EmptyState, formatTime } from '../../core/ui/index.ts'
import { PageHeader } from '../../parts/page/index.ts'
import { agentMeta } from '../../settings/agent-catalog/index.ts'
import {
  AgentMarks,
  ItemList,
  ItemRow,
  ItemSkeleton,
  ListFilter,
  PictureTile,
  RefreshButton,
  SortByName,
} from '../item-list/index.ts'
import { LoadFailure } from './load-failure.tsx'
import { useAllAutomationRuns, useAutomations } from './use-automations.ts'

const ROW_HEIGHT = 52

interface StatusLook {
  label: string
  icon: LucideIcon
  className: string
}

const STATUS_BADGE: Record<AutomationRunStatus, StatusLook> = {
  completed: { label: 'Completed', icon: CircleCheck, className: 'bg-status-completed/10 text-status-completed' },
  failed: { label: 'Failed', icon: CircleAlert, className: 'bg-status-error/10 text-status-error' },
  running: {
    label: 'Running',
    icon: LoaderCircle,
    className: 'bg-accent/10 text-accent *:animate-spin motion-reduce:*:animate-none',
  },
  pending: { label: 'Pending', icon: Clock, className: 'text-foreground-passive' },
  skipped_offline: { label: 'Skipped', icon: Clock, className: 'text-foreground-passive' },
}
const FILTERED_STATUSES = ['completed', 'failed', 'running', 'pending'] as const

const ALL = ''
const toOptions = (all: string, options: { value: string; label: string }[]) => [{ value: ALL, label: all }, ...options]

const nameOfAgent = (id: string) => (Object.hasOwn(agentMeta, id) ? agentMeta[id as keyof typeof agentMeta].name : id)

const distinct = (texts: (string | undefined)[]) => [...new Set(texts.filter(text => text !== undefined))].toSorted()

interface ShownRun extends AutomationRun {
  /** Undefined if the automation was deleted. */
  name?: string
  agent?: string
}

/** The latest runs of all automations. */
export function RunHistoryPanel() {
  const { data, isPending, isFetching, error, refetch } = useAllAutomationRuns()
  const { data: automations = [] } = useAutomations()
  const [filter, setFilter] = useState({ name: ALL, status: ALL, agent: ALL })
  const [isSorted, setSorted] = useState(false)
  /** The run whose whole reason is shown. */
  const [openId, setOpenId] = useState<string>()

  const byId = new Map(automations.map(automation => [automation.id, automation]))
  const runs: ShownRun[] = (data ?? []).map(run => {
    const automation = byId.get(run.automationId)
    return { ...run, name: automation?.name, agent: automation?.provider }
  })
  const agents = distinct(runs.map(({ agent }) => agent))
  const matching = runs.filter(
    ({ name, status, agent }) =>
      [ALL, name].includes(filter.name) && [ALL, status].includes(filter.status) && [ALL, agent].includes(filter.agent),
  )
  const shown = isSorted ? matching.toSorted((a, b) => (a.name ?? '').localeCompare(b.name ?? '')) : matching

  const list = () => {
    if (isPending) return <ItemSkeleton rowHeight={ROW_HEIGHT} hasPicture />
    if (!data) {
      return <LoadFailure label="Failed to load run history" error={error} onRetry={() => void refetch()} />
    }
    if (runs.length === 0) {
      return <EmptyState label="No runs yet" description="Automation runs will appear here once they execute." />
    }
    if (shown.length === 0) return <EmptyState label="No runs match" description="Try adjusting your filters." />
    return (
      <ItemList label="Runs" items={shown} keyOf={({ id }) => id} rowHeight={ROW_HEIGHT} indent={52} canGrow>
        {(run, tabIndex) => (
          <RunRow
            run={run}
            tabIndex={tabIndex}
            isOpen={run.id === openId}
            onToggle={() => setOpenId(run.id === openId ? undefined : run.id)}
          />
        )}
      </ItemList>
    )
  }
  return (
    <>
      <PageHeader title="Run History" description="All automation runs across your projects." />
      {runs.length > 0 && (
        <div className="flex shrink-0 items-center gap-1 pb-3 @min-[600px]:gap-2">
          <ListFilter
            label="Automation"
            options={toOptions(
              'All automations',
              distinct(runs.map(({ name }) => name)).map(name => ({ value: name, label: name })),
            )}
            value={filter.name}
            onChange={name => setFilter({ ...filter, name })}
          />
          <ListFilter
            label="Run status"
            options={toOptions(
              'All statuses',
              FILTERED_STATUSES.map(status => ({ value: status, label: STATUS_BADGE[status].label })),
            )}
            value={filter.status}
            onChange={status => setFilter({ ...filter, status })}
          />
          {agents.length > 1 && (
            <>
              <AgentMarks agentIds={filter.agent === ALL ? [] : [filter.agent]} />
              <ListFilter
                label="Agent"
                options={toOptions(
                  'All providers',
                  agents.map(agent => ({ value: agent, label: nameOfAgent(agent) })),
                )}
                value={filter.agent}
                onChange={agent => setFilter({ ...filter, agent })}
              />
            </>
          )}
          <SortByName isOn={isSorted} onChange={setSorted} />
          <div className="ml-auto">
            <RefreshButton label="Refresh run history" isRefreshing={isFetching} onClick={() => void refetch()} />
          </div>
        </div>
      )}
      {list()}
    </>
  )
}

interface RunRowProps {
  run: ShownRun
  tabIndex: number
  isOpen: boolean
  onToggle: () => void
}

function RunRow({ run, tabIndex, isOpen, onToggle }: RunRowProps) {
  const { automationId, name, agent, status, error, scheduledFor } = run
  const { label, icon: Icon, className } = STATUS_BADGE[status] ?? STATUS_BADGE.pending
  return (
    <ItemRow
      picture={
        <PictureTile size="xs" label={label} className={className}>
          <Icon className="size-4" />
        </PictureTile>
      }
      name={
        <span className={cn('font-normal', !name && 'font-mono text-small')}>{name ?? automationId.slice(0, 8)}</span>
      }
      description={
        error && (
          <span
            title={isOpen ? undefined : error}
            className={cn(
              'font-mono text-destructive',
              isOpen && 'relative z-1 block wrap-anywhere whitespace-pre-wrap select-text',
            )}
          >
            {error}
          </span>
        )
      }
      tabIndex={tabIndex}
      onOpen={error ? onToggle : undefined}
      marks={
        <>
          <AgentMarks agentIds={agent === undefined ? [] : [agent]} />
          <time
            dateTime={scheduledFor}
            className="text-right text-small text-foreground-passive tabular-nums @min-[600px]:w-22"
          >
            {formatTime(scheduledFor)}
          </time>
        </>
      }
    />
  )
}
