export interface ReapCandidate {
  taskId: string
  /** Milliseconds since 1970. */
  lastActiveAt: number
}

export interface ReapPolicy {
  now: number
  /** 0 disables this limit. The same holds for `maxProvisionedTasks`. */
  idleTaskTimeoutMinutes: number
  maxProvisionedTasks: number
  /** Whether there is a current task, which counts towards the maximum but is never torn down. */
  hasCurrentTask: boolean
}

/** Returns the ids of tasks that were idle for too long, and of the longest idle ones if there are too many. */
export function selectTasksToReap(
  candidates: readonly ReapCandidate[],
  { now, idleTaskTimeoutMinutes, maxProvisionedTasks, hasCurrentTask }: ReapPolicy,
): Set<string> {
  const oldestFirst = candidates.toSorted((a, b) => a.lastActiveAt - b.lastActiveAt)
  const lastCall = now - idleTaskTimeoutMinutes * 60_000
  const idle = idleTaskTimeoutMinutes > 0 ? oldestFirst.filter(({ lastActiveAt }) => lastActiveAt <= lastCall) : []
  const count = candidates.length + (hasCurrentTask ? 1 : 0)
  const excess = maxProvisionedTasks > 0 ? Math.max(0, count - maxProvisionedTasks) : 0
  return new Set([...idle, ...oldestFirst.slice(0, excess)].map(({ taskId }) => taskId))
}
