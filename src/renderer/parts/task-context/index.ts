export { ProvisionedTaskProvider, useProvisionedTask } from './provisioned-task-context.tsx'
export { TaskViewWrapper, useTaskViewContext } from './task-view-context.tsx'
export { taskParts } from './task-parts.ts'
export { ConnectionStatusDot } from './connection-status-dot.tsx'
