import { createContext, useContext, useMemo, type ReactNode } from 'react'

import type { ViewParams } from '../../core/navigation/index.ts'

const TaskViewContext = createContext<ViewParams['task'] | null>(null)

/** Provides the task's ids to its screen. */
export function TaskViewWrapper({ projectId, taskId, children }: ViewParams['task'] & { children: ReactNode }) {
  const ids = useMemo(() => ({ projectId, taskId }), [projectId, taskId])
  return <TaskViewContext value={ids}>{children}</TaskViewContext>
}

export function useTaskViewContext(): ViewParams['task'] {
  const ids = useContext(TaskViewContext)
  if (!ids) throw new Error('useTaskViewContext must be used within a TaskViewContextProvider')
  return ids
}
