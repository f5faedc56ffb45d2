export { basenameFromAnyPath } from './project-modes.ts'
