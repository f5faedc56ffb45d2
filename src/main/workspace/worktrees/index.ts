export { LocalWorktreeHost } from './local-worktree-host.ts'
export { SshWorktreeHost } from './ssh-worktree-host.ts'
export type { WorktreeHost } from './worktree-host.ts'
export { type CheckoutWorktreeError, WorktreeService } from './worktree-service.ts'
