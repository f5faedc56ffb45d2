import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { useLayoutEffect, useRef, useState, type FocusEvent, type KeyboardEvent, type RefObject } from 'react'

interface VirtualRowsOptions {
  /** The scrolling element. */
  list: RefObject<HTMLElement | null>
  /** A key for each row. The row's element must have it as `data-row`. */
  keys: readonly string[]
  /** The row that the Tab key reaches first. */
  activeKey?: string
  rowHeight: number
  gap?: number
  overscan: number
}

/** The elements in each row that the arrow keys move between: its name or its checkbox. */
const NAME = '[data-row-name]'
const BOX = '[role=checkbox]'

/**
 * Whether the list may take the focus back. A row's menu or dialog only borrows the focus, unless the person is typing
 * there.
 */
function isFree(element: Element | null): boolean {
  if (!element || element === document.body) return true
  return element.closest('[role=menu], [role=dialog]') !== null && !element.matches('input, textarea')
}

/**
 * Whether a key event is meant for the rows. Ignores shortcuts, and keys in a row's menu, whose events React also
 * passes to the row.
 */
export function isRowKey(event: KeyboardEvent): boolean {
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false
  return event.currentTarget.contains(event.target as Element)
}

/**
 * The visible rows of a long list. The Tab key reaches only one row, whose index is `stop`; the arrow keys move to the
 * others. When the focused row is removed, the one that takes its place gets the focus.
 */
export function useVirtualRows({ list, keys, activeKey, rowHeight, gap, overscan }: VirtualRowsOptions) {
  const [focused, setFocused] = useState<{ key?: string; index: number }>({ index: 0 })
  const known = keys.indexOf(focused.key ?? activeKey ?? '')
  // Rows may have been added or removed above it.
  if (known !== -1 && known !== focused.index) setFocused({ ...focused, index: known })
  // If the focused row was removed, use the one that is now in its place.
  const stop = known === -1 ? Math.max(0, Math.min(focused.index, keys.length - 1)) : known
  const virtual = useVirtualizer({
    count: keys.length,
    getScrollElement: () => list.current,
    getItemKey: index => keys[index]!,
    estimateSize: () => rowHeight,
    gap,
    overscan,
    // The focused row stays rendered even when it is scrolled out of view.
    rangeExtractor: range => [...new Set([...defaultRangeExtractor(range), stop])].toSorted((a, b) => a - b),
  })

  /**
   * The kind of element that has the focus or is about to get it. The row may be rendered only after the list has
   * scrolled.
   */
  const control = useRef<typeof NAME | typeof BOX>(undefined)
  const isMoving = useRef(false)
  const [, noteClosedDialog] = useState({})
  useLayoutEffect(() => {
    const isLost = known === -1 && control.current !== undefined && isFree(document.activeElement)
    const key = keys[stop]
    if (!(isMoving.current || isLost) || key === undefined) return undefined
    const dialog = document.activeElement?.closest('[role=dialog][data-open]')
    if (dialog) {
      // The person may go on there. Once it closes, the effect runs again.
      const observer = new MutationObserver(() => noteClosedDialog({}))
      observer.observe(dialog, { attributeFilter: ['data-open'] })
      return () => observer.disconnect()
    }
    const row = list.current?.querySelector(`[data-row="${CSS.escape(key)}"]`)
    const target = row?.querySelector<HTMLElement>(control.current ?? NAME)
    if (!target) return undefined
    isMoving.current = false
    target.focus({ preventScroll: true })
    return undefined
  })
  const focusRow = (index: number) => {
    const key = keys[index]
    if (key === undefined) return
    isMoving.current = true
    virtual.scrollToIndex(index, { align: 'auto' })
    setFocused({ key, index })
  }

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const index = { ArrowDown: stop + 1, ArrowUp: stop - 1, Home: 0, End: keys.length - 1 }[event.key]
    if (index === undefined || !isRowKey(event)) return
    event.preventDefault()
    focusRow(index)
  }
  const onFocus = ({ target }: FocusEvent<HTMLElement>) => {
    const key = target.closest<HTMLElement>('[data-row]')?.dataset.row
    if (key === undefined) return
    control.current = target.matches(BOX) ? BOX : NAME
    if (key !== focused.key) setFocused({ key, index: keys.indexOf(key) })
  }
  const onBlur = ({ relatedTarget }: FocusEvent<HTMLElement>) => {
    if (!isFree(relatedTarget)) control.current = undefined
  }
  return { virtual, stop, focusRow, keyboard: { onKeyDown, onFocus, onBlur } }
}
