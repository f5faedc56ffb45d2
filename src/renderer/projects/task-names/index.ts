export { getIssueTaskName, liveTransformTaskName, MAX_TASK_NAME_LENGTH, normalizeTaskName } from './task-names.ts'
