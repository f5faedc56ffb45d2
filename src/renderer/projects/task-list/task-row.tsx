import { GitBranch, Layers } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import { Checkbox, cn, RelativeTime } from '../../core/ui/index.ts'
import { agentConfig, AgentLogo } from '../../settings/agent-catalog/index.ts'
import { selectCurrentPr } from '../../stores/pull-requests/index.ts'
import { hasAgentNews, registeredTaskData, taskAgentStatus, type TaskStore } from '../../stores/tasks/index.ts'
import { openTask, TaskMenu } from '../task-actions/index.ts'
import { AgentStatusIndicator, PrBadge, TaskGitDiffStats } from '../task-marks/index.ts'

interface TaskRowProps {
  projectId: string
  task: TaskStore
  isSelected: boolean
  onToggleSelect: (taskId: string) => void
  /** True if any task in the list has pull requests, because then all rows leave room for them. */
  hasPullRequests: boolean
}

export const TaskRow = observer(({ projectId, task, isSelected, onToggleSelect, hasPullRequests }: TaskRowProps) => {
  const data = registeredTaskData(task)
  if (!data) return null
  const { id, name, archivedAt, taskBranch, createdAt } = data
  const pr = selectCurrentPr(data.prs)
  const status = taskAgentStatus(task)
  const Icon = taskBranch === undefined ? Layers : GitBranch
  return (
    <TaskMenu projectId={projectId} task={task}>
      <div
        className={cn(
          'group/row relative flex h-full items-center gap-2 rounded-control px-2 text-foreground-muted transition-colors hover:bg-hover',
          isSelected && 'bg-selected text-foreground hover:bg-selected',
        )}
      >
        <span className="relative z-1 inline-flex size-4 shrink-0 items-center justify-center">
          <Icon
            aria-hidden
            className={cn(
              'absolute size-3.5 text-foreground-passive group-focus-within/row:opacity-0 group-hover/row:opacity-0 finger:opacity-0',
              isSelected && 'opacity-0',
            )}
          />
          <Checkbox
            aria-label={`Select task ${name}`}
            checked={isSelected}
            className={cn(
              'opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 finger:opacity-100',
              isSelected && 'opacity-100',
            )}
            onCheckedChange={() => onToggleSelect(id)}
          />
        </span>
        {archivedAt ? (
          <span dir="auto" title={name} className="min-w-0 flex-1 truncate text-left">
            {name}
          </span>
        ) : (
          <button
            type="button"
            dir="auto"
            title={name}
            className={cn(
              'min-w-0 flex-1 truncate text-left outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-accent',
              hasAgentNews(task) && 'font-medium text-foreground',
            )}
            onClick={() => openTask(projectId, id)}
          >
            {name}
          </button>
        )}
        <TaskGitDiffStats task={task} />
        {hasPullRequests && (
          <span className="relative z-1 flex w-6 shrink-0 justify-center @min-[720px]:w-[36%] @min-[720px]:justify-start @min-[720px]:pl-4">
            {pr && <PrBadge pr={pr} className="hidden max-w-full @min-[720px]:inline-flex" />}
            {pr && <PrBadge pr={pr} variant="compact" className="@min-[720px]:hidden" />}
          </span>
        )}
        <AgentTiles stats={task.conversationStats} />
        <span className="relative z-1 flex w-8 shrink-0 justify-end">
          {status ? (
            <AgentStatusIndicator status={status} />
          ) : (
            <RelativeTime value={createdAt} compact className="pr-1 text-caption text-status-idle tabular-nums" />
          )}
        </span>
      </div>
    </TaskMenu>
  )
})

/** The agents of a task, with the number of their conversations. */
function AgentTiles({ stats }: { stats: Record<string, number> }) {
  return (
    <span className="flex w-14 shrink-0 justify-end">
      {Object.entries(stats).map(([id, count]) => {
        if (!Object.hasOwn(agentConfig, id)) return null
        const agent = agentConfig[id as keyof typeof agentConfig]
        const label = `${agent.name}: ${count}`
        return (
          <span
            key={id}
            role="img"
            aria-label={label}
            title={label}
            className="relative -ml-0.5 flex size-5 items-center justify-center rounded-chip border bg-background-1"
          >
            <AgentLogo {...agent} className="size-3" />
            {count > 1 && (
              <span className="absolute right-0 bottom-0 rounded-tl-chip bg-background-1 px-px text-[10px] leading-2.5 text-foreground">
                {count}
              </span>
            )}
          </span>
        )
      })}
    </span>
  )
}
