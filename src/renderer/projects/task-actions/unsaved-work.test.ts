/*
 * Checks the text of `describeUnsavedWork` against a main process with fixed answers. The tasks
 * differ in what they would lose or leave behind: `a` and `b` have work, `c` has nothing, and
 * `old` and `older` have worktrees that stay.
 */
import { expect, test, vi } from 'vitest'

import type { CreateTaskParams } from '#shared/tasks.ts'

import { testProject, testTask } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { appState, getTaskManagerStore } from '../../stores/app-state/index.ts'
import { describeUnsavedWork } from './unsaved-work.ts'

/**
 * `new` is the task whose creation fails in the test. An id without an entry has no unsaved work.
 */
const works: Record<string, string> = { a: 'a changed file', b: 'a commit', new: 'an earlier file' }

// A busy terminal is reported only when several tasks are asked about, so the texts for a single
// task have no line about it.
connectMainProcess({
  'projects.getProjects': () => [testProject('p')],
  'projects.openProject': () => ({ success: false, error: { type: 'error', message: 'No' } }),
  'tasks.getTasks': () => ['a', 'b', 'c', 'old', 'older'].map(id => testTask(id)),
  'tasks.createTask': () => ({
    success: false,
    error: { type: 'project-not-found', message: 'The project is not open.' },
  }),
  'tasks.findBusyTerminals': taskIds => (taskIds.length > 1 ? ['"Logs" of a'] : []),
  'tasks.getUnsavedWork': id => works[id],
  'tasks.getLastingWorktree': id => (id === 'old' || id === 'older' ? `/code/${id}` : undefined),
})

test('lists the work that would be lost per task, also in the folder of one whose set-up has failed', async () => {
  await appState.projects.load()
  await vi.waitFor(() => expect(getTaskManagerStore('p')?.isLoaded).toBe(true))
  // The failure is ignored here, because the test needs the task that it leaves in the store.
  await getTaskManagerStore('p')!
    .createTask({ id: 'new', name: 'new' } as CreateTaskParams)
    .catch(() => {})
  expect(await describeUnsavedWork('p', ['new'])).toBe('Work would be lost, such as:\nan earlier file')
  expect(await describeUnsavedWork('p', ['a'])).toBe('Work would be lost, such as:\na changed file')
  // With several tasks each example starts with the task's name. `c` has no work and gets no line.
  expect(await describeUnsavedWork('p', ['a', 'b', 'c'])).toBe(
    'A program runs in the terminal "Logs" of a and will be ended.\nWork would be lost, such as:\na: a changed file\nb: a commit',
  )
  expect(await describeUnsavedWork('p', ['old'])).toBe('This worktree and its branch stay on the disk:\n/code/old')
  // Only a part is compared, because two ids also bring the line about the busy terminal.
  expect(await describeUnsavedWork('p', ['old', 'older'])).toContain(
    'These worktrees and their branches stay on the disk:\n/code/old\n/code/older',
  )
})
