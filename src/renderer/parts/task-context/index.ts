export { ProvisionedTaskProvider, useProvisionedTask } from './provisioned-task-context.tsx'
export { TaskViewWrapper, useTaskViewContext } from './task-view-context.tsx'
