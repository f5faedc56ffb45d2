/*
 * Checks how stored rows become the task list, using a fresh database that is seeded before each
 * test. Rows are inserted directly, so a test can hold data that is damaged or has fixed times.
 */
import { beforeEach, expect, test, vi } from 'vitest'

import { db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { log } from '../../core/log/index.ts'
import { getTasks } from './task-records.ts'

beforeEach(() => {
  const close = freshDatabase()
  for (const id of ['p', 'q']) run(db.insertInto('projects').values({ id, name: id, path: `/${id}` }))
  const issue = JSON.stringify({ identifier: '#42' })
  for (const row of [
    { id: 'old', updated_at: '2026-01-01 10:00:00', archived_at: '2026-01-01 10:00:00' },
    { id: 'new', updated_at: '2026-01-02 10:00:00', task_branch: 'tolvan/fix', linked_issue: issue, is_pinned: 1 },
    { id: 'other', updated_at: '2026-01-03 10:00:00', project_id: 'q', source_branch: '{"type":' },
  ]) {
    // The row is spread last, so `other` replaces the default project `p` with `q`, and its
    // cut-off JSON stays out of the first test.
    run(db.insertInto('tasks').values({ project_id: 'p', name: 'fix', status: 'review', ...row }))
  }
  for (const [id, provider] of [
    ['c1', 'claude'],
    ['c2', 'claude'],
    ['c3', null],
  ] as const) {
    run(db.insertInto('conversations').values({ id, provider, project_id: 'p', task_id: 'new', title: '' }))
  }
  // Vitest calls the returned function after each test.
  return close
})

test("a project's tasks come with what belongs to them, the last changed first", () => {
  const tasks = getTasks('p')
  expect(tasks.map(({ id }) => id)).toEqual(['new', 'old'])
  // `c1` and `c2` add up to 2 for `claude`, while `c3` has no provider and counts as `unknown`.
  expect(tasks[0]).toMatchObject({
    taskBranch: 'tolvan/fix',
    linkedIssue: { identifier: '#42' },
    isPinned: true,
    conversations: { claude: 2, unknown: 1 },
  })
  expect(tasks[1]).toMatchObject({ archivedAt: '2026-01-01 10:00:00', isPinned: false, conversations: {} })
  expect(tasks[1]?.taskBranch).toBeUndefined()
  expect(getTasks('none')).toEqual([])
})

test('a task with damaged data is listed all the same', () => {
  const error = vi.spyOn(log, 'error').mockImplementation(() => {})
  // Without a project id all three tasks are listed, and `other` comes first with the latest
  // `updated_at`.
  const [other] = getTasks()
  expect(other).toMatchObject({ id: 'other', sourceBranch: undefined })
  expect(error).toHaveBeenCalledWith('Failed to read a task', expect.objectContaining({ taskId: 'other' }))
})
