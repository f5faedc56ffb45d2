export { ProvisionedTask } from './provisioned-task.ts'
export { TaskManagerStore } from './task-manager-store.ts'
export {
  asProvisioned,
  hasAgentNews,
  isRegistered,
  registeredTaskData,
  taskAgentStatus,
  taskDisplayName,
  taskErrorMessage,
  TaskStore,
} from './task-store.ts'
