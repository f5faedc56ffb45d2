const running = new Map<string, Promise<void>>()

/**
 * For what a dialog starts and what goes on if the dialog is closed. Who opens it again meanwhile and confirms the same
 * waits for what is already running, since a service would refuse the second request or do it twice.
 */
export function doOnce(what: object, work: () => Promise<void>): Promise<void> {
  const key = JSON.stringify(what)
  const known = running.get(key)
  if (known) return known
  const done = work().finally(() => running.delete(key))
  running.set(key, done)
  return done
}
