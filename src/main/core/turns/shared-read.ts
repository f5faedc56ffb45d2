/**
 * Reads one at a time, however many ask. Whoever asks during a reading shares the next one: the present one may have
 * missed the very news for which they ask.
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
