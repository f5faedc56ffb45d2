/** A row of `npm run bench`. */
export interface BenchRow {
  /** What is measured, and against what. */
  name: string
  /** The value may not be larger. */
  limit: number
  /** "times" for a ratio against what a person would use instead, measured in the same run. */
  unit: 'times' | 'ms' | '%'
  run(): Promise<number>
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? NaN
}

/** Times two ways in turns, so that both meet the same machine; gives the medians in milliseconds. */
export async function compareTimes(
  ours: () => Promise<unknown>,
  theirs: () => Promise<unknown>,
  turns = 9,
): Promise<{ ours: number; theirs: number }> {
  const time = async (work: () => Promise<unknown>) => {
    const start = performance.now()
    await work()
    return performance.now() - start
  }
  const times: { ours: number[]; theirs: number[] } = { ours: [], theirs: [] }
  for (let i = 0; i < turns; i++) {
    times.theirs.push(await time(theirs))
    times.ours.push(await time(ours))
  }
  return { ours: median(times.ours), theirs: median(times.theirs) }
}
