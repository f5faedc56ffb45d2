/**
 * Returns a function that never runs `read` twice at the same time. Calls during a read share the next one, because the
 * running one may have started before the change that they want to see.
 */
export function createSharedRead<T>(read: () => Promise<T>): () => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  let next: Promise<T> | undefined
  return () => {
    next ??= last.then(() => {
      last = next!.catch(() => {})
      next = undefined
      return read()
    })
    return next
  }
}
