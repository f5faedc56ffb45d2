import type { IssueProviderType } from '#shared/issues.ts'

/** How to end the running attempts. */
const cancellations = new Map<IssueProviderType, (reason: Error) => void>()

/**
 * Connects a tracker. `check` asks it whether it accepts the credentials, and returns a function that stores them. The
 * person can cancel this until then, and whatever comes later is ignored. A new attempt replaces a running one.
 */
export async function connectTracker<T>(type: IssueProviderType, check: () => Promise<() => T>): Promise<T> {
  cancelConnecting(type)
  const { promise: cancelled, reject: cancel } = Promise.withResolvers<never>()
  cancellations.set(type, cancel)
  try {
    const store = await Promise.race([check(), cancelled])
    return store()
  } finally {
    if (cancellations.get(type) === cancel) cancellations.delete(type)
  }
}

export function cancelConnecting(type: IssueProviderType): void {
  cancellations.get(type)?.(new Error('Connecting was cancelled.'))
}
