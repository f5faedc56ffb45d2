/** Times two ways in turns, so that both meet the same machine, and gives the median of each in milliseconds. */
export async function compareTimes(
  ours: () => Promise<unknown>,
  theirs: () => Promise<unknown>,
  turns = 9,
): Promise<{ ours: number; theirs: number }> {
  const time = async (run: () => Promise<unknown>) => {
    const start = performance.now()
    await run()
    return performance.now() - start
  }
  const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1] ?? Infinity
  const times: { ours: number[]; theirs: number[] } = { ours: [], theirs: [] }
  for (let i = 0; i < turns; i++) {
    times.theirs.push(await time(theirs))
    times.ours.push(await time(ours))
  }
  return { ours: median(times.ours), theirs: median(times.theirs) }
}
