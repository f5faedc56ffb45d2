export { type TaskEvents, taskEvents } from './task-events.ts'
export { getTasks, getTaskSessionLeafIds, mapTaskRowToTask } from './task-records.ts'
export { localWorkspaceId, remoteTaskWorkspaceId, sshWorkspaceId } from './workspace-ids.ts'
