import { ChevronDown, PanelRight, Pin, Plus } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import {
  Button,
  cn,
  IconButton,
  Popover,
  PopoverContent,
  PopoverTrigger,
  ShortcutHint,
  Spinner,
} from '../../core/ui/index.ts'
import { Titlebar } from '../../parts/layout/index.ts'
import { ConnectionStatusDot, useProvisionedTask, useTaskViewContext } from '../../parts/task-context/index.ts'
import { setTaskPinned } from '../../projects/task-actions/index.ts'
import { getProjectStore, getRegisteredTaskData, getTaskStore, taskViewKind } from '../../stores/app-state/index.ts'
import { taskDisplayName } from '../../stores/tasks/index.ts'
import { startNewConversation } from '../conversation-list/index.ts'
import { DevServerPills } from './dev-server-pills.tsx'
import { LinkedIssueBadge } from './linked-issue-badge.tsx'
import { TaskPopover } from './task-popover.tsx'

export const TaskTitlebar = observer(() => {
  const { projectId, taskId } = useTaskViewContext()
  const isReady = taskViewKind(getTaskStore(projectId, taskId), projectId) === 'ready'
  return isReady ? <ActiveTaskTitlebar /> : <PendingTaskTitlebar projectId={projectId} taskId={taskId} />
})

/** The names of the project and the task. */
const Names = observer(({ projectId, taskId }: { projectId: string; taskId: string }) => (
  <>
    <span className="flex shrink-0 gap-1.5 @max-[640px]/titlebar:sr-only">
      <span dir="auto" className="max-w-40 truncate">
        {getProjectStore(projectId)?.name}
      </span>
      <span className="text-foreground-passive">/</span>
    </span>
    <span dir="auto" className="min-w-0 truncate font-medium text-foreground">
      {taskDisplayName(getTaskStore(projectId, taskId))}
    </span>
  </>
))

function PendingTaskTitlebar(task: { projectId: string; taskId: string }) {
  return (
    <Titlebar
      leftSlot={
        <span className="flex min-w-0 gap-1.5 border border-transparent px-2 text-foreground-muted">
          <Names {...task} />
        </span>
      }
    />
  )
}

const ActiveTaskTitlebar = observer(() => {
  const { projectId, taskId, taskView, workspace } = useProvisionedTask()
  const task = getRegisteredTaskData(projectId, taskId)
  const isPinned = task?.isPinned === true
  // Refreshed when the popover opens, because commits and pushes on an SSH host cause no events.
  const onOpenChange = (isOpen: boolean) => isOpen && workspace.repository.refresh()
  return (
    <Titlebar
      leftSlot={
        <>
          <Popover onOpenChange={onOpenChange}>
            <PopoverTrigger
              render={<Button variant="ghost" size="sm" className="min-w-0 shrink font-normal text-foreground-muted" />}
            >
              <Names projectId={projectId} taskId={taskId} />
              <ConnectionStatusDot state={workspace.connectionState} />
              {workspace.git.isPushing && (
                <span className="animate-late">
                  <Spinner size="sm" aria-label="Pushing" />
                </span>
              )}
              <ChevronDown className="size-3.5" />
            </PopoverTrigger>
            <PopoverContent aria-label="Task details" align="start" className="w-80">
              <TaskPopover />
            </PopoverContent>
          </Popover>
          {task?.linkedIssue && <LinkedIssueBadge issue={task.linkedIssue} />}
          <IconButton
            label={isPinned ? 'Unpin task' : 'Pin task'}
            size="icon-xs"
            aria-pressed={isPinned}
            onClick={() => setTaskPinned(projectId, taskId, !isPinned)}
          >
            <Pin className={cn('size-3.5', isPinned && 'fill-current')} />
          </IconButton>
        </>
      }
      rightSlot={
        <>
          <DevServerPills />
          <Button variant="outline" size="sm" onClick={() => startNewConversation(projectId, taskId)}>
            <Plus aria-hidden className="hidden @max-[400px]/titlebar:block" />
            <span className="@max-[400px]/titlebar:sr-only">New conversation</span>
            <span className="contents @max-[760px]/titlebar:hidden">
              <ShortcutHint settingsKey="newConversation" />
            </span>
          </Button>
          {taskView.isSidebarCollapsed && (
            <IconButton
              label="Open sidebar"
              shortcut="toggleRightSidebar"
              onClick={() => taskView.setSidebarCollapsed(false)}
            >
              <PanelRight />
            </IconButton>
          )}
        </>
      }
    />
  )
})
