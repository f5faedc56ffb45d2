/*
 * Turns the choices made for a new task into the TaskStrategy that describes its checkout. One
 * function serves tasks that start from a branch, the other those that start from a pull request,
 * and both are pure mappings without requests or state.
 */
import type { PullRequest } from '#shared/pull-requests.ts'
import type { TaskStrategy } from '#shared/tasks.ts'

import { getPrNumber } from '../../stores/pull-requests/index.ts'
import type { CheckoutMode } from '../task-fields/index.ts'

interface BranchLikeOptions {
  isUnborn: boolean
  createBranchAndWorktree: boolean
  taskBranch: string
  pushBranch: boolean
}

export function resolveBranchLikeTaskStrategy({
  isUnborn,
  createBranchAndWorktree,
  taskBranch,
  pushBranch,
}: BranchLikeOptions): TaskStrategy {
  // isUnborn wins: with createBranchAndWorktree also true the result is still 'no-worktree', and
  // taskBranch and pushBranch are dropped.
  if (isUnborn || !createBranchAndWorktree) return { kind: 'no-worktree' }
  return { kind: 'new-branch', taskBranch, pushBranch }
}

interface PullRequestOptions {
  checkoutMode: CheckoutMode
  pr: PullRequest
  taskBranch: string
  pushBranch: boolean
}

export function resolvePullRequestTaskStrategy({
  checkoutMode,
  pr,
  taskBranch,
  pushBranch,
}: PullRequestOptions): TaskStrategy {
  // Spreading false adds nothing, so in other checkout modes the keys taskBranch and pushBranch
  // are absent, not undefined.
  return {
    kind: 'from-pull-request',
    prNumber: getPrNumber(pr) ?? 0,
    headBranch: pr.headRefName,
    headRepositoryUrl: pr.headRepositoryUrl,
    isFork: pr.isCrossRepository,
    ...(checkoutMode === 'new-branch' && { taskBranch, pushBranch }),
  }
}
