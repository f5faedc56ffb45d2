export { GitSyncButtons } from './git-sync-buttons.tsx'
export { explainMissingBranch, getPublishing } from './publishing.ts'
export { CancelPushButton, PublishButton } from './push-buttons.tsx'
export { useGitActions } from './use-git-actions.ts'
