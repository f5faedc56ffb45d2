export { GitSyncButtons } from './git-sync-buttons.tsx'
export { useGitActions } from './use-git-actions.ts'
