/** Numbers from 0 to 1, the same for each seed. */
export function createRandom(seed: number): () => number {
  // Small seeds would all begin with small numbers.
  let state = seed * 7_919_317
  return () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
}
