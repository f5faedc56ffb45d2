import { observer } from 'mobx-react-lite'

import { EmptyState, Spinner } from '../../core/ui/index.ts'
import { useTaskViewContext, taskParts } from '../../parts/task-context/index.ts'
import { getProjectStore, getTaskStore, taskViewKind } from '../../stores/app-state/index.ts'
import { unmountedMountErrorMessage } from '../../stores/projects/index.ts'
import { registeredTaskData, taskErrorMessage } from '../../stores/tasks/index.ts'
import { ReadyTaskMainPanel } from './ready-task-main-panel.tsx'

const FAILURES = {
  'create-error': 'Error creating task',
  'provision-error': 'Failed to set up workspace',
  'project-error': 'Failed to set up workspace',
  'teardown-error': 'Failed to tear down workspace',
}

/** Returns why a task's project is not open. */
function projectErrorMessage(projectId: string): string {
  const project = getProjectStore(projectId)
  return project?.failure?.type === 'ssh-disconnected'
    ? 'The host of this project can not be reached. The task opens as soon as it is back.'
    : unmountedMountErrorMessage(project)
}

/** The screen of a task in any state. */
export const TaskMainPanel = observer(() => {
  const { projectId, taskId } = useTaskViewContext()
  const task = getTaskStore(projectId, taskId)
  const kind = taskViewKind(task, projectId)
  if (kind === 'missing') return null
  if (kind === 'ready') return <ReadyTaskMainPanel key={taskId} />
  const { Titlebar } = taskParts
  return (
    <>
      <Titlebar />
      <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-2 p-6 text-center">
        {kind === 'idle' && registeredTaskData(task)?.archivedAt ? (
          <EmptyState label="This task is archived" description="Restore it to go on with it." />
        ) : kind in FAILURES ? (
          <div role="alert" className="flex max-h-full max-w-lg min-w-0 flex-col gap-1">
            <h1 className="font-medium text-status-error">{FAILURES[kind as keyof typeof FAILURES]}</h1>
            <p className="min-h-0 overflow-y-auto text-small wrap-anywhere whitespace-pre-wrap text-foreground-muted">
              {kind === 'project-error' ? projectErrorMessage(projectId) : taskErrorMessage(task)}
            </p>
          </div>
        ) : (
          <div role="status" className="flex animate-late items-center gap-2 text-foreground-muted">
            <Spinner size="sm" />
            {kind === 'creating' ? 'Creating task' : (task?.provisionProgressMessage ?? 'Setting up workspace…')}
          </div>
        )}
      </div>
    </>
  )
})
