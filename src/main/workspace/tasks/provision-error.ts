import type { ProvisionError, ProvisionStep } from '#shared/tasks.ts'

import { explain } from '../git/index.ts'
import { toLifecycleError } from '../lifecycle/index.ts'
import type { CheckoutWorktreeError } from '../worktrees/index.ts'

/** Thrown when the folder for a task could not be provided. */
export class TaskFolderFailure extends Error {
  readonly reason: ProvisionError

  constructor(error: CheckoutWorktreeError, taskBranch: string) {
    const reason: ProvisionError =
      error.type === 'branch-not-found'
        ? error
        : { type: error.type, branch: taskBranch, message: explain(error.cause) }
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

const STEPS: Record<ProvisionStep, string> = {
  'resolving-worktree': 'resolving the worktree',
  'initialising-workspace': 'initialising the workspace',
  'running-provision-script': 'running the provision script',
  connecting: 'connecting to the workspace',
  'setting-up-workspace': 'setting up the workspace',
  'starting-sessions': 'starting sessions',
}

/** The message for the person. */
export function formatProvisionTaskError(error: ProvisionError): string {
  switch (error.type) {
    case 'branch-not-found':
      return `Branch "${error.branch}" was not found locally or on the remote.`
    case 'worktree-setup-failed':
      return `The worktree for branch "${error.branch}" could not be set up: ${error.message}`
    case 'timeout': {
      const place = error.step ? `while ${STEPS[error.step]}` : 'before any step started'
      return `Task setup timed out after ${Math.round(error.timeout / 1000)}s ${place}.`
    }
    default:
      return error.message
  }
}
