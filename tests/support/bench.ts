/** A measurement of `npm run bench`. */
export interface BenchRow {
  /** What is measured, and what it is compared with. */
  name: string
  /** The largest allowed value. */
  limit: number
  /** "times" means a ratio to what a person would use instead, measured in the same run. */
  unit: 'times' | 'ms' | '%' | 'programs' | 'round trips'
  run(): Promise<number>
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1] ?? NaN
}

/** Measures two functions in turns, so that both run under the same conditions. Returns the medians in milliseconds. */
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
