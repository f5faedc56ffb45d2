/**
 * Returns a function that queues work: calls with the same key run one after the other, in order. A failure does not
 * stop the next one. Each owner creates its own queue, so that work in one may wait for work in another.
 */
export function createTurns(): <T>(key: string, work: () => Promise<T>) => Promise<T> {
  const tails = new Map<string, Promise<unknown>>()
  return (key, work) => {
    const result = Promise.resolve(tails.get(key)).then(work)
    const forget = () => {
      if (tails.get(key) === tail) tails.delete(key)
    }
    const tail = result.then(forget, forget)
    tails.set(key, tail)
    return result
  }
}
