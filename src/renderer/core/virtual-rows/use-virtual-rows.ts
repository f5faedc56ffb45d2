import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { useLayoutEffect, useRef, useState, type FocusEvent, type KeyboardEvent, type RefObject } from 'react'

interface VirtualRowsOptions {
  /** What scrolls. */
  list: RefObject<HTMLElement | null>
  /** Names each row, which stands in an element with this as its `data-row`. */
  keys: readonly string[]
  /** The row at which the Tab key stops first. */
  activeKey?: string
  rowHeight: number
  gap?: number
  overscan: number
}

const controlsOf = (row: Element | null | undefined) => [
  ...(row?.querySelectorAll<HTMLElement>('button, [role=checkbox]') ?? []),
]

/**
 * The rows in sight of a long list. The Tab key stops at one row only, whose number is `stop`; from there the arrow
 * keys lead to the same control of another.
 */
export function useVirtualRows({ list, keys, activeKey, rowHeight, gap, overscan }: VirtualRowsOptions) {
  const [focused, setFocused] = useState<{ key?: string; index: number }>({ index: 0 })
  const known = keys.indexOf(focused.key ?? activeKey ?? '')
  // Where a row has left, the next one stands now.
  const stop = known === -1 ? Math.max(0, Math.min(focused.index, keys.length - 1)) : known
  const virtual = useVirtualizer({
    count: keys.length,
    getScrollElement: () => list.current,
    getItemKey: index => keys[index]!,
    estimateSize: () => rowHeight,
    gap,
    overscan,
    // The row that has the keyboard stays, wherever the list is scrolled to.
    rangeExtractor: range => [...new Set([...defaultRangeExtractor(range), stop])].toSorted((a, b) => a - b),
  })

  /** Which of a row's controls has the keyboard, or gets it: the row may be drawn only after the list has scrolled. */
  const control = useRef<number>(undefined)
  const isMoving = useRef(false)
  useLayoutEffect(() => {
    // A row that went took the keyboard along.
    const isLost = control.current !== undefined && document.activeElement === document.body
    const key = keys[stop]
    if (!(isMoving.current || isLost) || key === undefined) return
    const row = list.current?.querySelector(`[data-row="${CSS.escape(key)}"]`)
    const target = controlsOf(row)[control.current ?? 0]
    if (!target) return
    isMoving.current = false
    target.focus({ preventScroll: true })
  })

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    const last = keys.length - 1
    const index = { ArrowDown: Math.min(stop + 1, last), ArrowUp: Math.max(stop - 1, 0), Home: 0, End: last }[event.key]
    const key = index === undefined ? undefined : keys[index]
    if (index === undefined || key === undefined) return
    event.preventDefault()
    isMoving.current = true
    virtual.scrollToIndex(index, { align: 'auto' })
    setFocused({ key, index })
  }
  const onFocus = ({ target }: FocusEvent<HTMLElement>) => {
    const row = target.closest<HTMLElement>('[data-row]')
    const key = row?.dataset.row
    if (key === undefined) return
    control.current = Math.max(0, controlsOf(row).indexOf(target))
    if (key !== keys[stop]) setFocused({ key, index: keys.indexOf(key) })
  }
  const onBlur = ({ target }: FocusEvent<HTMLElement>) => {
    if (target.isConnected && !isMoving.current) control.current = undefined
  }
  return { virtual, stop, handlers: { onKeyDown, onFocus, onBlur } }
}
