/** The lines from `start` to `end` (exclusive) were replaced by those from `newStart` to `newEnd` (exclusive). */
export interface LineChange {
  start: number
  end: number
  newStart: number
  newEnd: number
}

/**
 * The search takes quadratic time. If there are more changes, everything between the first and the last counts as one.
 */
const MAX_STEPS = 500

/** Returns the smallest set of line changes that turns `before` into `after`. */
export function findLineChanges(before: readonly string[], after: readonly string[]): LineChange[] {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let same = 0
  while (same < shorter - start && before.at(-1 - same) === after.at(-1 - same)) same++

  const old = before.slice(start, before.length - same)
  const changes: LineChange[] = []
  let [at, newAt] = [0, 0]
  const end = { x: old.length, y: after.length - same - start, length: 0 }
  for (const { x, y, length } of [...findRuns(old, after.slice(start, after.length - same)), end]) {
    if (x > at || y > newAt)
      changes.push({ start: start + at, end: start + x, newStart: start + newAt, newEnd: start + y })
    at = x + length
    newAt = y + length
  }
  return changes
}

/** Consecutive lines that both texts have in common. */
interface Run {
  x: number
  y: number
  length: number
}

/**
 * Myers' greedy diff algorithm. For each diagonal (the difference between the positions in `a` and `b`), `reach` holds
 * the furthest position in `a` after the current number of insertions and deletions.
 */
function findRuns(a: readonly string[], b: readonly string[]): Run[] {
  if (a.length === 0 || b.length === 0) return []
  const limit = Math.min(a.length + b.length, MAX_STEPS)
  const reach = new Int32Array(2 * limit + 3)
  const at = (diagonal: number) => reach[diagonal + limit + 1]!
  const history: Int32Array[] = []
  for (let steps = 0; steps <= limit; steps++) {
    history.push(reach.slice())
    for (let diagonal = -steps; diagonal <= steps; diagonal += 2) {
      let x = isPutIn(at, diagonal, steps) ? at(diagonal + 1) : at(diagonal - 1) + 1
      while (x < a.length && x - diagonal < b.length && a[x] === b[x - diagonal]) x++
      reach[diagonal + limit + 1] = x
      if (x >= a.length && x - diagonal >= b.length) return traceBack(history, limit, a.length, diagonal)
    }
  }
  return []
}

/** Whether the last step to this diagonal was an insertion. Otherwise it was a deletion. */
function isPutIn(at: (diagonal: number) => number, diagonal: number, steps: number): boolean {
  return diagonal === -steps || (diagonal !== steps && at(diagonal - 1) < at(diagonal + 1))
}

function traceBack(history: Int32Array[], limit: number, length: number, lastDiagonal: number): Run[] {
  const runs: Run[] = []
  let [x, diagonal] = [length, lastDiagonal]
  for (let steps = history.length - 1; steps >= 0; steps--) {
    const at = (each: number) => history[steps]![each + limit + 1]!
    const putIn = isPutIn(at, diagonal, steps)
    const from = steps === 0 ? 0 : putIn ? at(diagonal + 1) : at(diagonal - 1) + 1
    if (x > from) runs.unshift({ x: from, y: from - diagonal, length: x - from })
    if (steps === 0) break
    x = putIn ? from : from - 1
    diagonal += putIn ? 1 : -1
  }
  return runs
}
