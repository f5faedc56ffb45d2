/*
 * Checks which tasks the limits for idle time and number select, using each task's idle minutes as
 * its id so that the results read as ages.
 */
import { expect, test } from 'vitest'

import { selectTasksToReap } from './select-tasks.ts'

const MINUTE = 60_000

/** Creates tasks that were last used the given number of minutes ago, and selects among them. */
function select(
  minutes: number[],
  [idleTaskTimeoutMinutes, maxProvisionedTasks]: [number, number],
  hasCurrentTask = false,
): number[] {
  const now = 1e12
  const candidates = minutes.map(ago => ({ taskId: String(ago), lastActiveAt: now - ago * MINUTE }))
  const policy = { now, idleTaskTimeoutMinutes, maxProvisionedTasks, hasCurrentTask }
  return [...selectTasksToReap(candidates, policy)].map(Number)
}

// In the third case, six candidates and the current task make 7, which is 2 above the limit of 5,
// so the two oldest go.
test.each([
  ['both limits are off', [900, 1], [0, 0], true, []],
  ['some have rested for long', [31, 1, 30, 29], [30, 5], false, [31, 30]],
  ['there are too many with the one on screen', [1, 6, 2, 5, 3, 4], [30, 5], true, [6, 5]],
  ['only the one on screen may live', [1, 2], [30, 1], true, [2, 1]],
  ['there are few', [1], [30, 2], false, []],
] as const)('when %s', (_, minutes, limits, hasCurrentTask, expected) => {
  expect(select([...minutes], [...limits], hasCurrentTask)).toEqual(expected)
})
