import { useCallback, useEffect, useRef, type KeyboardEvent } from 'react'

import { handOn } from '../focus/index.ts'
import { modalStore } from '../modals/index.ts'

interface EnterPickOptions<T> {
  items: readonly T[]
  /** True while the items still belong to an earlier text. */
  isBehind: boolean
  pick: (item: T) => void
  /**
   * Whether the items lead on from the dialog. What is typed after Enter is then for what the item opens. Otherwise, the
   * person goes on with the search.
   */
  leadsOn?: boolean
}

/**
 * For a field whose items come from an asynchronous search. Enter picks the first result for the typed text, and waits
 * for it if necessary. An item chosen with the arrow keys takes precedence.
 */
export function useEnterPick<T>({ items, isBehind, pick, leadsOn = false }: EnterPickOptions<T>) {
  const isAwaited = useRef(false)
  const hasMoved = useRef(false)
  const highlighted = useRef<T>(undefined)
  useEffect(() => {
    if (!isAwaited.current || isBehind) return
    isAwaited.current = false
    const early = leadsOn ? modalStore.top.takeKeys() : undefined
    // The person has closed the dialog meanwhile.
    if (leadsOn && !early) return
    if (items[0] !== undefined) pick(items[0])
    // An item that leads to no place for it, such as a page, gets none of it.
    void handOn(early, () => {})
  }, [isBehind, items, pick, leadsOn])

  return {
    onKeyDown(event: KeyboardEvent & { preventBaseUIHandler?: () => void }): void {
      if (event.key !== 'Enter' || event.metaKey || event.ctrlKey || hasMoved.current) return
      // A list that was briefly empty has lost its highlight, so the first item is picked here.
      if (!isBehind && highlighted.current !== undefined) return
      event.preventDefault()
      event.preventBaseUIHandler?.()
      if (!isBehind) {
        if (items[0] !== undefined) pick(items[0])
        return
      }
      isAwaited.current = true
      if (leadsOn) modalStore.top.keepKeys()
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
