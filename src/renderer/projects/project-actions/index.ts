export { askToRemoveProject } from './project-actions.ts'
