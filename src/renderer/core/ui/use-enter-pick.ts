import { useCallback, useEffect, useRef, type KeyboardEvent } from 'react'

interface EnterPickOptions<T> {
  items: readonly T[]
  /** The items are still those of an earlier text. */
  isBehind: boolean
  /** Whether the first item is what the typed text means. Else only the keys and the mouse choose one. */
  isFirstMeant?: boolean
  pick: (item: T) => void
}

/**
 * For a field whose items are searched elsewhere: Enter means the first that the typed text finds, and not what was
 * found before. Whoever has gone to another item by the keys means that one.
 */
export function useEnterPick<T>({ items, isBehind, isFirstMeant = true, pick }: EnterPickOptions<T>) {
  const isAwaited = useRef(false)
  const hasMoved = useRef(false)
  const highlighted = useRef<T>(undefined)
  useEffect(() => {
    if (!isAwaited.current || isBehind) return
    isAwaited.current = false
    if (isFirstMeant && items[0] !== undefined) pick(items[0])
  }, [isBehind, isFirstMeant, items, pick])

  return {
    onKeyDown(event: KeyboardEvent & { preventBaseUIHandler?: () => void }): void {
      if (event.key !== 'Enter' || event.metaKey || event.ctrlKey || hasMoved.current) return
      // A list that was empty for a moment has lost its highlight.
      if (!isBehind && highlighted.current !== undefined) return
      event.preventDefault()
      event.preventBaseUIHandler?.()
      if (isBehind) isAwaited.current = true
      else if (isFirstMeant && items[0] !== undefined) pick(items[0])
    },
    onItemHighlighted: useCallback((item: T | undefined, { reason }: { reason: string }) => {
      highlighted.current = item
      if (reason === 'keyboard') hasMoved.current = true
    }, []),
    /** The text has changed. */
    onType: useCallback(() => {
      isAwaited.current = false
      hasMoved.current = false
    }, []),
  }
}
