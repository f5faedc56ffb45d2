/**
 * Returns a function that runs pieces of work with the same key one after the other, in the order they came. One that
 * fails does not stop the next. Each owner has keys of its own, so that one's work may wait for another's.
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
