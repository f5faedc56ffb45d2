import { useEffect, useState } from 'react'

/** Returns true once `value` has been true for `delayMs`, so that quick operations cause no flicker. */
export function useDelayedBoolean(value: boolean, delayMs: number): boolean {
  const [isLong, setIsLong] = useState(false)
  useEffect(() => {
    if (!value) return undefined
    const timer = setTimeout(() => setIsLong(true), delayMs)
    return () => {
      clearTimeout(timer)
      setIsLong(false)
    }
  }, [value, delayMs])
  return value && isLong
}
