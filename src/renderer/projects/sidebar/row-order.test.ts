import { expect, test } from 'vitest'

import type { SidebarListRow } from '../../stores/sidebar/index.ts'
import { countShift, findDropTarget, previewDrop, ROW_HEIGHT, rowsWhileDragging } from './row-order.ts'

/** Parses rows from text such as "A a1 a2 B", with projects in capitals. */
const parse = (text: string) =>
  text.split(' ').map((name): SidebarListRow => {
    const projectId = name[0]!.toUpperCase()
    return name === projectId ? { kind: 'project', projectId } : { kind: 'task', projectId, taskId: name }
  })
const print = (rows: SidebarListRow[]) =>
  rows.map(row => (row.kind === 'project' ? row.projectId : row.taskId)).join(' ')

/** Drags a row until its middle is `middle` rows below the top. Returns the new order. */
function drop(text: string, name: string, middle: number): string {
  const [row] = parse(name)
  const rows = rowsWhileDragging(parse(text), row!)
  return print(previewDrop(rows, row!, findDropTarget(rows, row!, middle * ROW_HEIGHT)))
}

test.each([
  ['a project stays until it covers half of the next one', 'A B C', 'A', 0.9, 'A B C'],
  ['and then takes its place', 'A B C', 'A', 1.1, 'B A C'],
  ['also upwards, past several', 'A B C', 'C', -2, 'C A B'],
  ['a project hides its own tasks', 'A a1 a2 B C', 'A', 1.1, 'B A C'],
  ['and passes the tasks of another one with the last of them', 'A B b1 b2 C', 'A', 2.9, 'A B b1 b2 C'],
  ['which keeps them', 'A B b1 b2 C', 'A', 3.1, 'B b1 b2 A C'],
  ['upwards with the project itself', 'A a1 a2 B b1', 'B', 0.9, 'B A a1 a2'],
  ['a task stays in its project', 'A a1 a2 B b1', 'a1', 9, 'A a2 a1 B b1'],
  ['at both ends', 'A a1 B b1 b2', 'b2', 0, 'A a1 B b2 b1'],
])('%s', (_, rows, dragged, middle, expected) => {
  expect(drop(rows, dragged, middle)).toBe(expected)
})

test.each([
  ['a b c d', 'new a b c d', 1],
  ['a b c d', 'b c d', -1],
  ['a b c d', 'a b c new d', 0],
  ['a b c d', 'c a b d', 0],
  ['a b c d', 'a b d new', 0],
])('the third row of %j has moved in %j by %i', (before, after, shift) =>
  expect(countShift(before.split(' '), after.split(' '), 2)).toBe(shift),
)
