const latest = new Map<string, Promise<unknown>>()

/** Runs the operations of one key one after the other, in the order they came, whether or not one fails. */
export function inTurn<T>(key: string, operation: () => Promise<T>): Promise<T> {
  const turn = (latest.get(key) ?? Promise.resolve()).then(operation, operation)
  latest.set(key, turn)
  return turn
}
