const MODULUS = 2_147_483_647

/** Numbers from 0 to 1, the same for each seed. */
export function createRandom(seed: number): () => number {
  // Small seeds would all begin with small numbers.
  let state = (seed * 7919 + 104_729) % MODULUS
  return () => (state = (state * 48_271) % MODULUS) / MODULUS
}
