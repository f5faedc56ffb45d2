/** Runs `start` whenever the window can be seen, and what that returned whenever it is hidden. Returns a function that ends both. */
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
