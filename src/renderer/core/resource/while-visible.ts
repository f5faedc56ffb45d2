/**
 * Calls `start` whenever the window becomes visible, and the function that it returned when the window is hidden.
 * Returns a function that stops this.
 */
export function whileVisible(start: () => () => void): () => void {
  let stop: (() => void) | undefined
  const follow = () => {
    if (document.visibilityState === 'visible') {
      stop ??= start()
    } else {
      stop?.()
      stop = undefined
    }
  }
  document.addEventListener('visibilitychange', follow)
  follow()
  return () => {
    document.removeEventListener('visibilitychange', follow)
    stop?.()
    stop = undefined
  }
}
