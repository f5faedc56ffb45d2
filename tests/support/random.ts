const MODULUS = 2_147_483_647

/** Returns a function for numbers from 0 to 1. They are the same for each seed. */
export function createRandom(seed: number): () => number {
  // Otherwise small seeds would all start with small numbers.
  let state = (seed * 7919 + 104_729) % MODULUS
  return () => (state = (state * 48_271) % MODULUS) / MODULUS
}

/**
 * Returns another seed each time, for what may happen at any moment. The test's name must contain it, so that a failure
 * can be repeated: `SEED=7 npx vitest run many-tasks`.
 */
export function chooseSeed(): number {
  return Number(process.env.SEED ?? Math.floor(Math.random() * 10_000))
}
