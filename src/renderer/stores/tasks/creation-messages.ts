import type { CreateBranchError, FetchPrError } from '#shared/git.ts'
import type { CreateTaskError, CreateTaskWarning, ProvisionStep } from '#shared/tasks.ts'

const STEP_LABELS: Record<ProvisionStep, string> = {
  'resolving-worktree': 'resolving the worktree',
  'initialising-workspace': 'initialising the workspace',
  'running-provision-script': 'running the provision script',
  connecting: 'connecting to the workspace',
  'setting-up-workspace': 'setting up the workspace',
  'starting-sessions': 'starting sessions',
}

/** Returns the message that is shown when a task could not be created. */
export function formatCreateTaskError(error: CreateTaskError): string {
  switch (error.type) {
    case 'project-not-found':
      return 'Project not found.'
    case 'initial-commit-required':
      return 'Create an initial commit to enable branch-based tasks.'
    case 'branch-create-failed':
      return formatBranchError(error.error, error.branch)
    case 'pr-fetch-failed':
      return formatFetchError(error.error, error.remote)
    case 'branch-not-found':
      return `Branch "${error.branch}" was not found locally or on the remote. Make sure the PR branch exists.`
    case 'worktree-setup-failed': {
      const failure = `Could not set up the worktree for branch "${error.branch}"`
      return error.message ? `${failure}: ${error.message}` : `${failure}.`
    }
    case 'provision-failed':
      return `Task could not be provisioned: ${error.message}`
    default: {
      const place = error.step ? `while ${STEP_LABELS[error.step]}` : 'before any step started'
      return `Task setup timed out after ${Math.round(error.timeoutMs / 1000)}s ${place}.`
    }
  }
}

export function formatCreateTaskWarning({ branch, remote, error }: CreateTaskWarning): string {
  return `Failed to publish branch "${branch}" to "${remote}": ${error.message || error.type}`
}

function formatBranchError(error: CreateBranchError, branch: string): string {
  switch (error.type) {
    case 'already_exists':
      return `Branch "${error.name}" already exists. Try a different task name.`
    case 'invalid_base':
      return `Source branch "${error.from}" is not a valid base. Check that it exists locally or on the selected remote.`
    case 'invalid_name':
      return `Branch "${error.name}" is not a valid branch name.`
    default:
      return `Could not create branch "${branch}": ${error.message}`
  }
}

function formatFetchError(error: FetchPrError, remote: string): string {
  if (error.type === 'not_found') return `PR #${error.prNumber} was not found on remote "${remote}".`
  return `Could not fetch the pull request branch: ${error.message}`
}
