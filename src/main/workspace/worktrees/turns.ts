const tails = new Map<string, Promise<unknown>>()

/** Runs pieces of work with the same key one after the other. One that fails does not stop the next. */
export function inTurn<T>(key: string, work: () => Promise<T>): Promise<T> {
  const result = Promise.resolve(tails.get(key)).then(work)
  const tail = result.then(
    () => forget(),
    () => forget(),
  )
  const forget = () => {
    if (tails.get(key) === tail) tails.delete(key)
  }
  tails.set(key, tail)
  return result
}
