import { observer } from 'mobx-react-lite'
import { useEffect, type ReactNode } from 'react'

import { getTaskManagerStore, getTaskStore, taskViewKind } from '../../core/app-state/index.ts'
import type { ViewParams } from '../../core/navigation/index.ts'
import { ProvisionedTaskProvider, TaskViewWrapper } from '../../projects/task-context/index.ts'
import { registeredTaskData } from '../../stores/tasks/index.ts'

/** Lies around a task's screen and its dialogs. A task that rests comes to life by being looked at. */
export const TaskViewWrapperWithProviders = observer(
  ({ projectId, taskId, children }: ViewParams['task'] & { children: ReactNode }) => {
    const task = getTaskStore(projectId, taskId)
    const isAtRest = taskViewKind(task, projectId) === 'idle' && !registeredTaskData(task)?.archivedAt
    useEffect(() => {
      // The task itself keeps why it failed, and its screen says so.
      if (isAtRest)
        getTaskManagerStore(projectId)
          ?.provisionTask(taskId)
          .catch(() => {})
    }, [isAtRest, projectId, taskId])
    return (
      <TaskViewWrapper projectId={projectId} taskId={taskId}>
        <ProvisionedTaskProvider projectId={projectId} taskId={taskId}>
          {children}
        </ProvisionedTaskProvider>
      </TaskViewWrapper>
    )
  },
)
