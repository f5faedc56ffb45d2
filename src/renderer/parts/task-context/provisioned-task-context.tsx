import { observer } from 'mobx-react-lite'
import { createContext, useContext, type ReactNode } from 'react'

import { getTaskStore } from '../../stores/app-state/index.ts'
import { asProvisioned, type ProvisionedTask } from '../../stores/tasks/index.ts'

const ProvisionedTaskContext = createContext<ProvisionedTask | undefined>(undefined)

interface ProvisionedTaskProviderProps {
  projectId: string
  taskId: string
  children: ReactNode
}

/** Provides the stores of a live task to its children. They stay mounted when the task becomes live. */
export const ProvisionedTaskProvider = observer(({ projectId, taskId, children }: ProvisionedTaskProviderProps) => (
  <ProvisionedTaskContext value={asProvisioned(getTaskStore(projectId, taskId))}>{children}</ProvisionedTaskContext>
))

export function useProvisionedTask(): ProvisionedTask {
  const task = useContext(ProvisionedTaskContext)
  if (!task) throw new Error('useProvisionedTask must be used inside ProvisionedTaskProvider (kind === "ready")')
  return task
}
