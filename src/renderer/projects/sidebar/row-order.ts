import type { SidebarListRow } from '../../stores/sidebar/index.ts'

/** Every row is as high, so its place follows from its number. */
export const ROW_HEIGHT = 32

export const rowId = (row: SidebarListRow) => (row.kind === 'task' ? `${row.projectId} ${row.taskId}` : row.projectId)

/** What changes places as one: a task, or a project with the tasks below it. */
interface Block {
  rows: SidebarListRow[]
  /** The number of its first row. */
  start: number
}

/** Those among which a row can be dropped. A project goes among projects, and a task among those of its project. */
function blocksAround(rows: SidebarListRow[], dragged: SidebarListRow): Block[] {
  const blocks: Block[] = []
  for (const [index, row] of rows.entries()) {
    if (row.kind === dragged.kind) {
      if (row.kind === 'project' || row.projectId === dragged.projectId) blocks.push({ rows: [row], start: index })
    } else if (dragged.kind === 'project') blocks.at(-1)?.rows.push(row)
  }
  return blocks
}

/** A project moves without its tasks. */
export function rowsWhileDragging(rows: SidebarListRow[], dragged: SidebarListRow): SidebarListRow[] {
  return rows.filter(
    ({ kind, projectId }) => !(dragged.kind === 'project' && kind === 'task' && projectId === dragged.projectId),
  )
}

/**
 * The row whose place the dragged one takes, with its middle `center` pixels below the top of the list. It passes
 * another row as soon as it covers half of it, and a project's tasks with the last of them.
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

/** All rows as they will stand when the dragged one is dropped there. */
export function previewDrop(rows: SidebarListRow[], dragged: SidebarListRow, target: SidebarListRow): SidebarListRow[] {
  const blocks = blocksAround(rows, dragged)
  const first = blocks[0]
  const last = blocks.at(-1)
  if (!first || !last) return rows
  const byId = new Map(blocks.map(block => [rowId(block.rows[0]!), block.rows]))
  const moved = moveTo([...byId.keys()], rowId(dragged), rowId(target)).flatMap(id => byId.get(id)!)
  return [...rows.slice(0, first.start), ...moved, ...rows.slice(last.start + last.rows.length)]
}

/** Takes `id` out of the list, and puts it where `targetId` stood. */
export function moveTo(ids: string[], id: string, targetId: string): string[] {
  const target = ids.indexOf(targetId)
  if (target === -1 || !ids.includes(id)) return ids
  return ids.filter(each => each !== id).toSpliced(target, 0, id)
}

/**
 * By how many rows the one with the number `first` has moved down because others came above it, or went. Rows that
 * only changed places don't count.
 */
export function countShift(before: string[], after: string[], first: number): number {
  const end = after.indexOf(before[first] ?? '')
  if (end === -1) return 0
  const [old, current] = [new Set(before), new Set(after)]
  const came = after.slice(0, end).filter(id => !old.has(id)).length
  return came - before.slice(0, first).filter(id => !current.has(id)).length
}
