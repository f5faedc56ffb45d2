export { buildTaskContextActions, issueInjectionText, issueLabel, type TaskContextAction } from './context-actions.ts'
