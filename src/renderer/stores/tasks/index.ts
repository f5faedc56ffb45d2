export { formatCreateTaskError, formatCreateTaskWarning } from './creation-messages.ts'
export { ProvisionedTask } from './provisioned-task.ts'
export { TaskManagerStore, type TaskManagerOptions } from './task-manager-store.ts'
export {
  asProvisioned,
  createUnprovisionedTask,
  createUnregisteredTask,
  isProvisioned,
  isRegistered,
  isUnprovisioned,
  isUnregistered,
  registeredTaskData,
  taskAgentStatus,
  taskDisplayName,
  taskErrorMessage,
  TaskStore,
  unregisteredTaskData,
  type TaskPlaceholder,
} from './task-store.ts'
