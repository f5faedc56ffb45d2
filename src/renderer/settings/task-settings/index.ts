export { useTaskSettings } from './use-task-settings.ts'
