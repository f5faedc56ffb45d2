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

/** What the arrow keys lead to in each row: what it is called, or its box to tick. */
const NAME = '[data-row-name]'
const BOX = '[role=checkbox]'

/** A row's menu and its dialogs only borrow the keyboard, as long as nothing is typed there. */
function isFree(element: Element | null): boolean {
  if (!element || element === document.body) return true
  return element.closest('[role=menu], [role=dialog]') !== null && !element.matches('input, textarea')
}

/** Whether a key is meant for the rows: no shortcut, and not pressed in a menu, which React takes for a part of them. */
export function isRowKey(event: KeyboardEvent): boolean {
  if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return false
  return event.currentTarget.contains(event.target as Element)
}

/**
 * The rows in sight of a long list. The Tab key stops at one row only, whose number is `stop`; from there the arrow
 * keys lead to the others. When the row that has the keyboard goes, the one in its place takes over.
 */
export function useVirtualRows({ list, keys, activeKey, rowHeight, gap, overscan }: VirtualRowsOptions) {
  const [focused, setFocused] = useState<{ key?: string; index: number }>({ index: 0 })
  const known = keys.indexOf(focused.key ?? activeKey ?? '')
  // Rows come and go above it, too.
  if (known !== -1 && known !== focused.index) setFocused({ ...focused, index: known })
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

  /** What has the keyboard, or gets it: the row may be drawn only after the list has scrolled. */
  const control = useRef<typeof NAME | typeof BOX>(undefined)
  const isMoving = useRef(false)
  useLayoutEffect(() => {
    const isLost = known === -1 && control.current !== undefined && isFree(document.activeElement)
    const key = keys[stop]
    if (!(isMoving.current || isLost) || key === undefined) return
    const row = list.current?.querySelector(`[data-row="${CSS.escape(key)}"]`)
    const target = row?.querySelector<HTMLElement>(control.current ?? NAME)
    if (!target) return
    isMoving.current = false
    target.focus({ preventScroll: true })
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
