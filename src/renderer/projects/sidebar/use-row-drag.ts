import { useEffect, useEffectEvent, useRef, useState, type PointerEvent, type RefObject } from 'react'

import { appState } from '../../stores/app-state/index.ts'
import type { SidebarListRow } from '../../stores/sidebar/index.ts'
import { findDropTarget, moveTo, previewDrop, ROW_HEIGHT, rowId, rowsWhileDragging } from './row-order.ts'

/** Shorter movements count as a click. */
const DRAG_DISTANCE_PX = 6
/** The list scrolls when the pointer is this close to its top or bottom. */
const SCROLL_EDGE_PX = 24
const SCROLL_STEP_PX = 8

interface Press {
  row: SidebarListRow
  /** Where the pointer was pressed, and its current vertical position. */
  start: { x: number; y: number }
  y: number
  /** Distance from the top of the row to the pointer. */
  grip: number
}

interface Drag {
  row: SidebarListRow
  target: SidebarListRow
  /** Distance from the top of the list to the copy that follows the pointer. */
  top: number
}

function store({ row, target }: Drag): void {
  const { sidebar } = appState
  if (rowId(row) === rowId(target)) return
  if (row.kind === 'project') {
    const ids = sidebar.orderedProjects.map(({ id }) => id)
    sidebar.setProjectOrder(moveTo(ids, row.projectId, target.projectId))
  } else if (target.kind === 'task') {
    const ids = sidebar.sidebarRows.flatMap(each =>
      each.kind === 'task' && each.projectId === row.projectId ? each.taskId : [],
    )
    sidebar.setTaskOrder(row.projectId, moveTo(ids, row.taskId, target.taskId))
  }
}

/**
 * Lets the person reorder rows with the pointer. The browser's own drag and drop can't be used, because pressing a row
 * would take the focus away from the terminal.
 */
export function useRowDrag(list: RefObject<HTMLDivElement | null>, rows: SidebarListRow[]) {
  const press = useRef<Press>(undefined)
  const [drag, setDrag] = useState<Drag>()
  const isDragging = drag !== undefined

  const follow = useEffectEvent(() => {
    if (!press.current || !list.current) return
    const { row, y, grip } = press.current
    const { top: listTop, bottom } = list.current.getBoundingClientRect()
    if (y < listTop + SCROLL_EDGE_PX) list.current.scrollBy(0, -SCROLL_STEP_PX)
    else if (y > bottom - SCROLL_EDGE_PX) list.current.scrollBy(0, SCROLL_STEP_PX)
    const top = y - grip - listTop + list.current.scrollTop
    const target = findDropTarget(rowsWhileDragging(rows, row), row, top + ROW_HEIGHT / 2)
    setDrag(before => (before?.top === top && rowId(before.target) === rowId(target) ? before : { row, target, top }))
  })
  const end = (drop: boolean) => {
    if (drop && drag) store(drag)
    press.current = undefined
    setDrag(undefined)
  }

  useEffect(() => {
    if (!isDragging) return undefined
    let frame = requestAnimationFrame(function next() {
      follow()
      frame = requestAnimationFrame(next)
    })
    const cancel = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      press.current = undefined
      setDrag(undefined)
    }
    addEventListener('keydown', cancel, true)
    return () => {
      cancelAnimationFrame(frame)
      removeEventListener('keydown', cancel, true)
    }
  }, [isDragging])

  const shown = drag ? previewDrop(rowsWhileDragging(rows, drag.row), drag.row, drag.target) : rows
  return {
    drag,
    rows: shown,
    handlers: {
      onPointerDown: ({ button, clientX: x, clientY: y, target }: PointerEvent) => {
        const element = (target as Element).closest<HTMLElement>('[data-row]')
        const row = rows.find(each => rowId(each) === element?.dataset.row)
        if (button !== 0 || !element || !row) return
        press.current = { row, start: { x, y }, y, grip: y - element.getBoundingClientRect().top }
      },
      onPointerMove: ({ clientX, clientY, buttons, pointerId }: PointerEvent) => {
        if (!press.current) return
        const { row, start } = press.current
        press.current.y = clientY
        // The button was released outside the window.
        if (buttons === 0) end(false)
        else if (!isDragging && Math.hypot(clientX - start.x, clientY - start.y) >= DRAG_DISTANCE_PX) {
          // Capturing the pointer prevents a click on a row at the end of the drag.
          list.current?.setPointerCapture(pointerId)
          setDrag({ row, target: row, top: rows.indexOf(row) * ROW_HEIGHT })
        }
      },
      onPointerUp: () => end(true),
      onPointerCancel: () => end(false),
    },
  }
}
