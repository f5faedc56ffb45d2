/** Runs `start` whenever the window can be seen, and what it gave whenever the window is hidden. Gives the end of both. */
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
