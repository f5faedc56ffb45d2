import { observer } from 'mobx-react-lite'
import { useEffect, type ReactNode } from 'react'

import type { ViewParams } from '../../core/navigation/index.ts'
import { ProvisionedTaskProvider, TaskViewWrapper } from '../../parts/task-context/index.ts'
import { getTaskManagerStore, getTaskStore, taskViewKind } from '../../stores/app-state/index.ts'
import { registeredTaskData } from '../../stores/tasks/index.ts'

/** Wraps a task's screen. A task that is not live is provisioned when it is shown. */
export const TaskViewWrapperWithProviders = observer(
  ({ projectId, taskId, children }: ViewParams['task'] & { children: ReactNode }) => {
    const task = getTaskStore(projectId, taskId)
    const isAtRest = taskViewKind(task, projectId) === 'idle' && !registeredTaskData(task)?.archivedAt
    useEffect(() => {
      // The task's store keeps the error, which the screen shows.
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
