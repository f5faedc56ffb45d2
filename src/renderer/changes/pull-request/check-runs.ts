import { isRunningCheck, type PullRequestCheck } from '#shared/pull-requests.ts'

type CheckBucket = 'fail' | 'pending' | 'pass' | 'skipping' | 'cancel'

/** The most important results first. */
const BUCKET_ORDER: CheckBucket[] = ['fail', 'pending', 'pass', 'skipping', 'cancel']

const OUTCOMES = new Map<string, CheckBucket>([
  ['SUCCESS', 'pass'],
  ['FAILURE', 'fail'],
  ['STARTUP_FAILURE', 'fail'],
  ['TIMED_OUT', 'fail'],
  ['ACTION_REQUIRED', 'fail'],
  ['CANCELLED', 'cancel'],
  ['STALE', 'cancel'],
])

export function computeCheckBucket(check: Pick<PullRequestCheck, 'status' | 'conclusion'>): CheckBucket {
  if (isRunningCheck(check)) return 'pending'
  return OUTCOMES.get(check.conclusion?.toUpperCase() ?? '') ?? 'skipping'
}

export function sortChecks(checks: readonly PullRequestCheck[]): PullRequestCheck[] {
  const rank = (check: PullRequestCheck) => BUCKET_ORDER.indexOf(computeCheckBucket(check))
  return checks.toSorted((a, b) => rank(a) - rank(b))
}

/** Undefined while the check is running, or if its times are invalid. */
export function formatCheckDuration(startedAt: string | null, completedAt: string | null): string | undefined {
  const ms = Date.parse(completedAt ?? '') - Date.parse(startedAt ?? '')
  if (!(ms >= 0)) return undefined
  const seconds = Math.trunc(ms / 1000)
  const minutes = Math.trunc(seconds / 60)
  if (minutes >= 60) return `${Math.trunc(minutes / 60)}h ${minutes % 60}m`
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : '<1m'
}
