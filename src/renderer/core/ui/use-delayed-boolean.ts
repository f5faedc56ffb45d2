import { useEffect, useState } from 'react'

/** Turns true once `value` has stayed true for that long, so that what is quick does not flicker. */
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
