import { useLayoutEffect, useRef, useState, type CSSProperties, type KeyboardEvent, type ReactNode } from 'react'

import { moveTo, useRowDrag } from '../../core/row-drag/index.ts'
import { cn } from '../../core/ui/index.ts'
import { useVirtualRows } from '../../core/virtual-rows/index.ts'
import { GRIP } from './grip.tsx'

const OVERSCAN_ROWS = 5

/** The line above a row. It disappears beside a row that is highlighted. */
const LINE =
  'before:absolute before:inset-x-2 before:top-0 before:left-(--indent) before:border-t first:before:hidden focus-within:before:invisible hover:before:invisible [:is(:hover,:focus-within)+&]:before:invisible'

interface ItemListProps<T> {
  /** The accessible name of the list. */
  label: string
  items: readonly T[]
  keyOf: (item: T) => string
  rowHeight?: number
  /** Makes a row higher if its content needs more room. */
  canGrow?: boolean
  /** Where the lines between the rows begin, so that they are aligned with the texts. */
  indent?: number
  /** Renders an `ItemRow`. Only one row can be reached with the Tab key, the others with the arrow keys. */
  children: (item: T, tabIndex: number) => ReactNode
  /** Moves an item to the place of another one. The rows then need a `Grip`, which takes the pointer and the keyboard. */
  onMove?: (item: T, target: T) => void
}

/** A list that renders only the visible rows. It fills the rest of its page. */
export function ItemList<T>(props: ItemListProps<T>) {
  const { label, items, keyOf, rowHeight = 56, canGrow = false, indent = 60, children, onMove } = props
  const list = useRef<HTMLDivElement>(null)
  const { drag, handlers } = useRowDrag({
    list,
    rows: items,
    keyOf,
    rowHeight,
    handle: GRIP,
    findTarget: (_, center) => items[Math.max(0, Math.min(Math.floor(center / rowHeight), items.length - 1))]!,
    onDrop: (item, target) => onMove?.(item, target),
  })
  const byKey = new Map(items.map(item => [keyOf(item), item]))
  const inOrder = [...byKey.keys()]
  const keys = drag ? moveTo(inOrder, keyOf(drag.row), keyOf(drag.target)) : inOrder
  const { virtual, stop, keyboard } = useVirtualRows({ list, keys, rowHeight, overscan: OVERSCAN_ROWS })

  /** Its new position is told to screen readers. */
  const [lastMoved, setLastMoved] = useState<string>()
  /** The item that was moved by a key, and its previous position. */
  const moved = useRef<{ key: string; from: number }>(undefined)
  useLayoutEffect(() => {
    if (!moved.current) return
    const { key, from } = moved.current
    const index = keys.indexOf(key)
    if (index === from) return
    // The browser takes the focus away when the row's element moves in the document.
    moved.current = undefined
    virtual.scrollToIndex(index, { align: 'auto' })
    list.current?.querySelector<HTMLElement>(`[data-row="${CSS.escape(key)}"] ${GRIP}`)?.focus({ preventScroll: true })
  })
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
    const key = (event.target as Element).closest(GRIP)?.closest<HTMLElement>('[data-row]')?.dataset.row
    if (step === undefined || key === undefined) {
      keyboard.onKeyDown(event)
      return
    }
    event.preventDefault()
    const from = keys.indexOf(key)
    const target = byKey.get(keys[from + step] ?? '')
    if (!target) return
    moved.current = { key, from }
    setLastMoved(key)
    onMove?.(byKey.get(key)!, target)
  }

  return (
    <div
      ref={list}
      className="-mr-3.5 -ml-2 min-h-0 scrollbar-slim flex-1 overflow-x-hidden overflow-y-auto pb-16"
      {...(onMove && handlers)}
    >
      {onMove && (
        <p role="status" className="sr-only">
          {lastMoved !== undefined && `Position ${keys.indexOf(lastMoved) + 1} of ${keys.length}`}
        </p>
      )}
      <ul
        aria-label={label}
        className="relative"
        style={{ height: virtual.getTotalSize(), '--indent': `${indent}px` } as CSSProperties}
        {...keyboard}
        onKeyDown={onKeyDown}
      >
        {virtual.getVirtualItems().map(({ index, start, key }) => (
          <li
            key={key}
            ref={canGrow ? virtual.measureElement : undefined}
            data-index={index}
            data-row={key}
            className={cn(
              'absolute inset-x-0 top-0',
              canGrow && 'grid grid-cols-[minmax(0,1fr)] *:py-1.5',
              LINE,
              drag && 'transition-[translate] duration-(--motion-move)',
              drag && keyOf(drag.row) === key && 'rounded-control bg-accent-soft *:opacity-40',
            )}
            style={{ [canGrow ? 'minHeight' : 'height']: rowHeight, translate: `0 ${start}px` }}
          >
            {children(byKey.get(keys[index]!)!, index === stop ? 0 : -1)}
          </li>
        ))}
        {drag && (
          <li
            aria-hidden
            inert
            className="absolute inset-x-2 top-0 z-10 cursor-grabbing rounded-control bg-background-2 shadow-popup"
            style={{ height: rowHeight, translate: `0 ${drag.top}px` }}
          >
            {children(drag.row, -1)}
          </li>
        )}
      </ul>
    </div>
  )
}
