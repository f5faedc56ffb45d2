import type { RefObject } from 'react'

import { moveTo, useRowDrag } from '../../core/row-drag/index.ts'
import { appState } from '../../stores/app-state/index.ts'
import type { SidebarListRow } from '../../stores/sidebar/index.ts'
import { findDropTarget, previewDrop, ROW_HEIGHT, rowId, rowsWhileDragging } from './row-order.ts'

function store(row: SidebarListRow, target: SidebarListRow): void {
  const { sidebar } = appState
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

/** Lets the person reorder projects and tasks. During a drag, the rows are returned in their new order. */
export function useSidebarDrag(list: RefObject<HTMLDivElement | null>, rows: SidebarListRow[]) {
  const { drag, handlers } = useRowDrag({
    list,
    rows,
    keyOf: rowId,
    rowHeight: ROW_HEIGHT,
    findTarget: (dragged, center) => findDropTarget(rowsWhileDragging(rows, dragged), dragged, center),
    onDrop: store,
  })
  const shown = drag ? previewDrop(rowsWhileDragging(rows, drag.row), drag.row, drag.target) : rows
  return { drag, rows: shown, handlers }
}
