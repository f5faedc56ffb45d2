import { errorMessage } from '#shared/error-message.ts'
import type { IssueConnectionStatus } from '#shared/issues.ts'

import type { IssueProvider } from '../trackers/index.ts'

/** The window waits for the slowest of all trackers. */
const CONNECTION_CHECK_TIMEOUT_MS = 8000

/** Checks a tracker, and reports a failure if it takes longer than the time limit. */
export async function checkProviderConnection(tracker: IssueProvider): Promise<IssueConnectionStatus> {
  const { capabilities } = tracker
  const { promise: tooLate, resolve } = Promise.withResolvers<IssueConnectionStatus>()
  const error = `Connection check timed out after ${CONNECTION_CHECK_TIMEOUT_MS}ms.`
  const timer = setTimeout(() => resolve({ connected: false, error, capabilities }), CONNECTION_CHECK_TIMEOUT_MS)
  try {
    return await Promise.race([tracker.checkConnection(), tooLate])
  } catch (failure) {
    return { connected: false, error: errorMessage(failure), capabilities }
  } finally {
    clearTimeout(timer)
  }
}
