export interface ReapCandidate {
  taskId: string
  /** Milliseconds since 1970. */
  lastActiveAt: number
}

export interface ReapPolicy {
  now: number
  /** 0 switches this limit off, and the next one too. */
  idleTaskTimeoutMinutes: number
  maxProvisionedTasks: number
  /** One more that counts, and stays. */
  hasCurrentTask: boolean
}

/** The ids of those that have rested for too long, and of the longest at rest while there are too many. */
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
