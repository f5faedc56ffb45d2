import { useCallback, useEffect, useRef, type KeyboardEvent } from 'react'

interface EnterPickOptions<T> {
  items: readonly T[]
  /** True while the items still belong to an earlier text. */
  isBehind: boolean
  pick: (item: T) => void
}

/**
 * For a field whose items come from an asynchronous search. Enter picks the first result for the typed text, and waits
 * for it if necessary. An item chosen with the arrow keys takes precedence.
 */
export function useEnterPick<T>({ items, isBehind, pick }: EnterPickOptions<T>) {
  const isAwaited = useRef(false)
  const hasMoved = useRef(false)
  const highlighted = useRef<T>(undefined)
  useEffect(() => {
    if (!isAwaited.current || isBehind) return
    isAwaited.current = false
    if (items[0] !== undefined) pick(items[0])
  }, [isBehind, items, pick])

  return {
    onKeyDown(event: KeyboardEvent & { preventBaseUIHandler?: () => void }): void {
      if (event.key !== 'Enter' || event.metaKey || event.ctrlKey || hasMoved.current) return
      // A list that was briefly empty has lost its highlight, so the first item is picked here.
      if (!isBehind && highlighted.current !== undefined) return
      event.preventDefault()
      event.preventBaseUIHandler?.()
      if (isBehind) isAwaited.current = true
      else if (items[0] !== undefined) pick(items[0])
    },
    onItemHighlighted: useCallback((item: T | undefined, { reason }: { reason: string }) => {
      highlighted.current = item
      if (reason === 'keyboard') hasMoved.current = true
    }, []),
    /** Call this when the text has changed. */
    onType: useCallback(() => {
      isAwaited.current = false
      hasMoved.current = false
    }, []),
  }
}
