import { moveTo } from '../../core/row-drag/index.ts'
import type { SidebarListRow } from '../../stores/sidebar/index.ts'

/** All rows have the same height, so a row's position follows from its index. */
export const ROW_HEIGHT = 32

export const rowId = (row: SidebarListRow) => (row.kind === 'task' ? `${row.projectId} ${row.taskId}` : row.projectId)

/** Rows that move together: a task, or a project with the tasks below it. */
interface Block {
  rows: SidebarListRow[]
  /** Index of its first row. */
  start: number
}

/**
 * Returns the blocks between which a row can be dropped: projects for a project, and tasks of the same project for a
 * task.
 */
function blocksAround(rows: SidebarListRow[], dragged: SidebarListRow): Block[] {
  const blocks: Block[] = []
  for (const [index, row] of rows.entries()) {
    if (row.kind === dragged.kind) {
      if (row.kind === 'project' || row.projectId === dragged.projectId) blocks.push({ rows: [row], start: index })
    } else if (dragged.kind === 'project') blocks.at(-1)?.rows.push(row)
  }
  return blocks
}

/** While a project is dragged, its tasks are hidden. */
export function rowsWhileDragging(rows: SidebarListRow[], dragged: SidebarListRow): SidebarListRow[] {
  return rows.filter(
    ({ kind, projectId }) => !(dragged.kind === 'project' && kind === 'task' && projectId === dragged.projectId),
  )
}

/**
 * Returns the row whose place the dragged one takes. `center` is the distance in pixels from the top of the list to the
 * middle of the dragged row. It passes another row when it covers half of it, and passes a project when it reaches the
 * last of its tasks.
 */
export function findDropTarget(rows: SidebarListRow[], dragged: SidebarListRow, center: number): SidebarListRow {
  const blocks = blocksAround(rows, dragged)
  const from = blocks.findIndex(block => rowId(block.rows[0]!) === rowId(dragged))
  const below = blocks.findLast(
    ({ rows: { length }, start }, index) => index > from && center > (start + length - 1) * ROW_HEIGHT,
  )
  const above = blocks.find(({ start }, index) => index < from && center < (start + 1) * ROW_HEIGHT)
  return (below ?? above)?.rows[0] ?? dragged
}

/** Returns all rows as they would be after dropping the dragged one there. */
export function previewDrop(rows: SidebarListRow[], dragged: SidebarListRow, target: SidebarListRow): SidebarListRow[] {
  const blocks = blocksAround(rows, dragged)
  const first = blocks[0]
  const last = blocks.at(-1)
  if (!first || !last) return rows
  const byId = new Map(blocks.map(block => [rowId(block.rows[0]!), block.rows]))
  const moved = moveTo([...byId.keys()], rowId(dragged), rowId(target)).flatMap(id => byId.get(id)!)
  return [...rows.slice(0, first.start), ...moved, ...rows.slice(last.start + last.rows.length)]
}

/**
 * Returns by how many rows the row at index `first` has moved because rows above it were added or removed. Reordered
 * rows are ignored.
 */
export function countShift(before: string[], after: string[], first: number): number {
  const end = after.indexOf(before[first] ?? '')
  if (end === -1) return 0
  const [old, current] = [new Set(before), new Set(after)]
  const came = after.slice(0, end).filter(id => !old.has(id)).length
  return came - before.slice(0, first).filter(id => !current.has(id)).length
}
