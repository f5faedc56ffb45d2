import { errorMessage } from '#shared/error-message.ts'
import type { ProvisionError, ProvisionStep } from '#shared/tasks.ts'

import { toLifecycleError } from '../lifecycle/index.ts'
import type { CheckoutWorktreeError } from '../worktrees/index.ts'

/** Thrown when the folder for a task could not be provided. */
export class TaskFolderFailure extends Error {
  readonly reason: ProvisionError

  constructor(error: CheckoutWorktreeError, taskBranch: string) {
    const reason: ProvisionError =
      error.type === 'branch-not-found'
        ? error
        : { type: error.type, branch: taskBranch, message: errorMessage(error.cause) }
    super(formatProvisionTaskError(reason), { cause: error })
    this.reason = reason
  }
}

/** `step` is the last step that was reported. */
export function toProvisionError(error: unknown, step: ProvisionStep | null): ProvisionError {
  if (error instanceof TaskFolderFailure) return error.reason
  const reason = toLifecycleError(error)
  return reason.type === 'timeout' ? { ...reason, step } : reason
}

/** The message for the person. */
export function formatProvisionTaskError(error: ProvisionError): string {
  if (error.type === 'branch-not-found') return `Branch "${error.branch}" was not found locally or on remote`
  if (error.type === 'worktree-setup-failed') {
    const reason = error.message && `: ${error.message}`
    return `Failed to set up worktree for branch "${error.branch}"${reason}`
  }
  return error.type === 'timeout' && error.step !== null ? `${error.message} (step: ${error.step})` : error.message
}
