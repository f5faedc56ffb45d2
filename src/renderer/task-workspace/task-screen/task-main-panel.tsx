import { observer } from 'mobx-react-lite'
import { useEffect, useState } from 'react'

import { askForFocus } from '../../core/focus/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'
import { EmptyState, Spinner } from '../../core/ui/index.ts'
import { useTaskViewContext, taskParts } from '../../parts/task-context/index.ts'
import { getProjectStore, getTaskManagerStore, getTaskStore, taskViewKind } from '../../stores/app-state/index.ts'
import type { ProjectStore } from '../../stores/projects/index.ts'
import { registeredTaskData } from '../../stores/tasks/index.ts'
import { ReadyTaskMainPanel } from './ready-task-main-panel.tsx'
import { FAILURES, TaskFailure } from './task-failure.tsx'

/** The screen of a task in any state. */
export const TaskMainPanel = observer(() => {
  const { projectId, taskId } = useTaskViewContext()
  const task = getTaskStore(projectId, taskId)
  const project = getProjectStore(projectId)
  const kind = taskViewKind(task, projectId)
  // It could not be created, and was forgotten with the last start or when its project was relocated.
  const isGone = !task && getTaskManagerStore(projectId)?.isLoaded === true
  useEffect(() => {
    if (isGone) navigation.navigate('project', { projectId })
  }, [isGone, projectId])
  if (kind === 'missing') return null
  if (kind === 'ready') return <ReadyTaskMainPanel key={taskId} />
  const { Titlebar } = taskParts
  const isArchived = kind === 'idle' && Boolean(registeredTaskData(task)?.archivedAt)
  const isLoading = !isArchived && !(kind in FAILURES)
  return (
    <>
      <Titlebar />
      <div
        data-slot={isLoading ? 'task-loading' : undefined}
        className="flex min-h-0 flex-1 flex-col items-center justify-center gap-2 p-6 text-center"
        onMouseDown={() => isLoading && askForFocus('task')}
      >
        {isArchived ? (
          <EmptyState label="This task is archived" description="Restore it to go on with it." />
        ) : project && kind in FAILURES ? (
          <TaskFailure key={taskId} project={project} taskId={taskId} kind={kind as keyof typeof FAILURES} />
        ) : (
          <TaskProgress
            key={taskId}
            isNew={kind === 'creating'}
            step={kind === 'project-mounting' ? projectStep(project) : task?.provisionProgressMessage}
          />
        )}
      </div>
    </>
  )
})

/** What is being done while the task's project opens. */
function projectStep(project: ProjectStore | undefined): string {
  const connectionId = project?.data?.type === 'ssh' ? project.data.connectionId : null
  const isConnected = connectionId === null || sshConnections.stateFor(connectionId) === 'connected'
  return isConnected ? 'Opening project…' : 'Connecting to the host…'
}

/** A new task is also made live, which is no other work for the person. So the first line stays as it began. */
function TaskProgress({ isNew, step }: { isNew: boolean; step: string | null | undefined }) {
  const [work] = useState(isNew ? 'Creating task' : 'Setting up workspace…')
  return (
    <div role="status" className="relative animate-late text-foreground-muted">
      <p className="flex items-center gap-2">
        <Spinner size="sm" />
        {work}
      </p>
      {/* Only somebody who waits for long wants to know more. */}
      <p className="absolute inset-x-0 top-full mt-2 flex animate-late justify-center text-small whitespace-nowrap text-foreground-passive [animation-delay:2s]">
        {step}
      </p>
    </div>
  )
}
