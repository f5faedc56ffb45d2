/*
 * Hands a live task down the React tree, so that the components below needn't check whether it is
 * provisioned. The provider looks the task up by its ids, and the hook returns what the nearest
 * provider gave.
 */
import { observer } from 'mobx-react-lite'
import { createContext, useContext, type ReactNode } from 'react'

import { getTaskStore } from '../../core/app-state/index.ts'
import { asProvisioned, type ProvisionedTask } from '../../stores/tasks/index.ts'

const ProvisionedTaskContext = createContext<ProvisionedTask | null>(null)

interface ProvisionedTaskProviderProps {
  projectId: string
  taskId: string
  children: ReactNode
}

/** Shows its children only while the task is live, and gives them its stores. */
export const ProvisionedTaskProvider = observer(({ projectId, taskId, children }: ProvisionedTaskProviderProps) => {
  const task = asProvisioned(getTaskStore(projectId, taskId))
  // When the task stops being live, the children are unmounted and lose their local state.
  return task && <ProvisionedTaskContext value={task}>{children}</ProvisionedTaskContext>
})

export function useProvisionedTask(): ProvisionedTask {
  const task = useContext(ProvisionedTaskContext)
  // Throwing here lets callers use the result without a check for `null`, the context's default.
  if (!task) throw new Error('useProvisionedTask must be used inside ProvisionedTaskProvider (kind === "ready")')
  return task
}
