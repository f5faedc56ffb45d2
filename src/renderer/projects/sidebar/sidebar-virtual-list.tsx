import { observer } from 'mobx-react-lite'
import { useEffect, useLayoutEffect, useRef, type KeyboardEvent } from 'react'

import { navigation } from '../../core/navigation/index.ts'
import { cn } from '../../core/ui/index.ts'
import { isRowKey, useVirtualRows } from '../../core/virtual-rows/index.ts'
import { appState, getTaskStore } from '../../stores/app-state/index.ts'
import type { SidebarListRow } from '../../stores/sidebar/index.ts'
import { SidebarProjectItem } from './project-row.tsx'
import { countShift, ROW_HEIGHT, rowId } from './row-order.ts'
import { SidebarTaskItem } from './task-row.tsx'
import { useSidebarDrag } from './use-sidebar-drag.ts'

const OVERSCAN_ROWS = 8

/** Returns the row of the current project or task. A pinned task is shown above the list instead. */
function findActiveRow(): string | undefined {
  const { shownTask, currentViewId, place } = navigation
  if (currentViewId === 'project') return place.projectId
  if (!shownTask) return undefined
  const task = getTaskStore(shownTask.projectId, shownTask.taskId)
  return task && !task.data.isPinned ? rowId({ kind: 'task', ...shownTask }) : undefined
}

function Row({ row, tabIndex }: { row: SidebarListRow; tabIndex?: number }) {
  if (row.kind === 'project') return <SidebarProjectItem projectId={row.projectId} tabIndex={tabIndex} />
  return <SidebarTaskItem projectId={row.projectId} taskId={row.taskId} tabIndex={tabIndex} />
}

/** All projects with their tasks. */
export const SidebarVirtualList = observer(() => {
  const { sidebar } = appState
  const list = useRef<HTMLDivElement>(null)
  const { rows, drag, handlers } = useSidebarDrag(list, sidebar.sidebarRows)
  const ids = rows.map(rowId)
  const activeId = findActiveRow()
  const { virtual, stop, focusRow, keyboard } = useVirtualRows({
    list,
    keys: ids,
    activeKey: activeId,
    rowHeight: ROW_HEIGHT,
    overscan: OVERSCAN_ROWS,
  })

  const shownTask = activeId === undefined ? undefined : navigation.shownTask
  const openProjectId = shownTask?.projectId
  useEffect(() => {
    if (openProjectId !== undefined) sidebar.ensureProjectExpanded(openProjectId)
  }, [sidebar, activeId, openProjectId])

  // Keeps the visible rows in place when tasks are added or removed above them.
  const isDragging = drag !== undefined
  const last = useRef({ rows, isDragging })
  useLayoutEffect(() => {
    const before = last.current
    last.current = { rows, isDragging }
    const top = list.current?.scrollTop ?? 0
    // The tasks of a dragged project are hidden only for that time.
    if (top === 0 || isDragging || before.isDragging) return
    const shift = countShift(before.rows.map(rowId), rows.map(rowId), Math.ceil(top / ROW_HEIGHT))
    if (shift !== 0) list.current!.scrollTop = top + shift * ROW_HEIGHT
  }, [rows, isDragging])

  // Scrolls to each new active row only once, so that the list stays where the person has scrolled it.
  const shownId = useRef<string>(undefined)
  const activeIndex = activeId === undefined ? -1 : ids.indexOf(activeId)
  useEffect(() => {
    if (activeIndex !== -1 && activeId !== shownId.current) virtual.scrollToIndex(activeIndex, { align: 'auto' })
    if (activeIndex !== -1 || activeId === undefined) shownId.current = activeId
  }, [virtual, activeId, activeIndex])

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    keyboard.onKeyDown(event)
    const row = rows[stop]
    if (!row || !isRowKey(event)) return
    const { expandedProjectIds, toggleProjectExpanded } = sidebar
    const { kind, projectId } = row
    const isExpanded = expandedProjectIds.has(projectId)
    if (event.key === 'ArrowLeft' && kind === 'task') focusRow(ids.indexOf(projectId))
    else if (event.key === 'ArrowLeft' && isExpanded) toggleProjectExpanded(projectId)
    else if (event.key === 'ArrowRight' && kind === 'project' && !isExpanded) toggleProjectExpanded(projectId)
    else return
    event.preventDefault()
  }

  return (
    <div ref={list} className="min-h-0 flex-1 scrollbar-none overflow-y-auto px-2 pb-2" {...handlers}>
      <ul
        aria-labelledby="sidebar-projects"
        className="relative"
        style={{ height: virtual.getTotalSize() }}
        {...keyboard}
        onKeyDown={onKeyDown}
      >
        {virtual.getVirtualItems().map(({ index, start, key }) => (
          <li
            key={key}
            data-row={key}
            style={{ height: ROW_HEIGHT, translate: `0 ${start}px` }}
            className={cn(
              'absolute inset-x-0 top-0',
              drag && 'transition-[translate] duration-(--motion-move)',
              drag && rowId(drag.row) === key && 'opacity-40',
            )}
          >
            <Row row={rows[index]!} tabIndex={index === stop ? 0 : -1} />
          </li>
        ))}
        {drag && (
          <li
            aria-hidden
            inert
            className="absolute inset-x-0 top-0 z-10 rounded-control bg-background-2 shadow-popup"
            style={{ translate: `0 ${drag.top}px` }}
          >
            <Row row={drag.row} tabIndex={-1} />
          </li>
        )}
      </ul>
    </div>
  )
})
