import type { PullRequest } from '#shared/pull-requests.ts'

interface MergeUiState {
  kind: 'ready' | 'draft' | 'conflicts' | 'behind' | 'blocked' | 'unstable' | 'unknown'
  severity: 'success' | 'warning' | 'error' | 'neutral'
  title: string
  detail: string
  canMerge: boolean
}

const state = (
  kind: MergeUiState['kind'],
  severity: MergeUiState['severity'],
  title: string,
  detail: string,
  canMerge = false,
): MergeUiState => ({ kind, severity, title, detail, canMerge })

/**
 * Keyed by GitHub's `mergeStateStatus`. "UNSTABLE" means that a check failed that is not required, so merging is still
 * allowed.
 */
const STATES = new Map([
  ['CLEAN', state('ready', 'success', 'Ready to merge', 'No conflicts or required reviews.', true)],
  ['DIRTY', state('conflicts', 'error', 'Merge conflicts', 'Resolve conflicts before merging.')],
  ['BEHIND', state('behind', 'warning', 'Branch is out-of-date', 'Update branch before merging.')],
  ['BLOCKED', state('blocked', 'error', 'Merging is blocked', 'Required reviews or branch protections not satisfied.')],
  ['HAS_HOOKS', state('unstable', 'warning', 'Ready to merge, with hooks', 'The host runs hooks on this merge.', true)],
  ['UNSTABLE', state('unstable', 'warning', 'Checks not passing', 'Review failing checks before merging.', true)],
])

export function computeMergeUiState({
  status,
  isDraft,
  mergeStateStatus,
}: Pick<PullRequest, 'status' | 'isDraft' | 'mergeStateStatus'>): MergeUiState {
  if (status !== 'open') return state('unknown', 'neutral', 'Merge status unknown', 'Refresh PR status and try again.')
  if (isDraft) return state('draft', 'neutral', 'Draft pull request', 'Mark ready for review to enable merging.')
  return (
    STATES.get(mergeStateStatus ?? '') ?? state('unknown', 'neutral', 'Merge status unknown', 'Refresh to try again.')
  )
}
