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
