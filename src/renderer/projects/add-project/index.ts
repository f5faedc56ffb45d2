export { useGithubContext } from './github-status.ts'
export { basenameFromAnyPath } from './project-modes.ts'
