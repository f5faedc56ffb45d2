const running = new Map<string, Promise<unknown>>()

/**
 * For what must not run twice at the same time, such as the same question after a double click, or a change that a service
 * would refuse or make twice. Whoever asks for the same again meanwhile, perhaps in a dialog that was closed and opened
 * again, waits for what is already running and gets its result. `what` names it, and each name has one type of result.
 */
export function doOnce<T>(what: object, work: () => Promise<T>): Promise<T> {
  const key = JSON.stringify(what)
  const known = running.get(key)
  if (known) return known as Promise<T>
  const done = work().finally(() => running.delete(key))
  running.set(key, done)
  return done
}
