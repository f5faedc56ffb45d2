import { useCallback, useEffect, useRef, useState } from 'react'

const COPIED_MS = 2000

/**
 * Copies texts to the clipboard. `isCopied` is true for two seconds after each copy. `copy` rejects when the clipboard
 * refuses.
 */
export function useCopy(): { isCopied: boolean; copy: (text: string) => Promise<void> } {
  const [isCopied, setCopied] = useState(false)
  const reset = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(reset.current), [])
  const copy = useCallback(async (text: string) => {
    clearTimeout(reset.current)
    setCopied(false)
    await navigator.clipboard.writeText(text)
    setCopied(true)
    reset.current = setTimeout(() => setCopied(false), COPIED_MS)
  }, [])
  return { isCopied, copy }
}
