import { useEffect, useEffectEvent, useRef } from 'react'

const STALE_AFTER_MS = 30_000

/**
 * Returns a function that calls `ask`. This also happens by itself when the person comes back to the window, for
 * example from GitHub's page, unless the last time was only a moment ago.
 */
export function useLook(ask: () => void): () => void {
  const lookedAt = useRef(0)
  const look = () => {
    lookedAt.current = Date.now()
    ask()
  }
  const lookAgain = useEffectEvent(() => {
    if (Date.now() - lookedAt.current > STALE_AFTER_MS) look()
  })
  useEffect(() => {
    const listen = () => lookAgain()
    addEventListener('focus', listen)
    return () => removeEventListener('focus', listen)
  }, [])
  return look
}
