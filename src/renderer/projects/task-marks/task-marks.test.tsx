import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { observable, runInAction } from 'mobx'
import { afterEach, expect, test, vi } from 'vitest'

import { queryClient } from '../../core/query-cache/index.ts'
import type { TaskStore } from '../../stores/tasks/index.ts'
import { AgentStatusIndicator, TaskContextMenu, TaskGitDiffStats } from './index.ts'
import { formatDiffLineCount } from './task-git-diff-stats.tsx'

afterEach(cleanup)

test('each status has a mark, and an idle agent has none', () => {
  const { container, rerender } = render(<AgentStatusIndicator status="working" />)
  expect(screen.getByRole('img', { name: 'Agent is working' }).textContent).toMatch(/^⠋/)
  rerender(<AgentStatusIndicator status="idle" />)
  expect(container.childElementCount).toBe(0)
})

test('line counts are short, follow the working copy, and are hidden when they may be outdated', () => {
  expect([0, 999, 1000, 1999, 25_400].map(formatDiffLineCount)).toEqual(['0', '999', '1k', '1k', '25k'])

  const git = observable({ totalLinesAdded: 12, totalLinesDeleted: 0, error: undefined as string | undefined })
  const task = { provisionedTask: { workspace: { git } } } as unknown as TaskStore
  const { container } = render(<TaskGitDiffStats task={task} />)
  const after = (change: Partial<typeof git>) => {
    act(() => runInAction(() => void Object.assign(git, change)))
    return container.textContent
  }
  expect(container.textContent).toBe('+12')
  expect(after({ totalLinesDeleted: 1200 })).toBe('+12 -1k')
  expect(screen.getByRole('img').getAttribute('aria-label')).toBe('12 lines added, 1200 lines removed')
  expect(after({ totalLinesAdded: 0 })).toBe('-1k')
  expect(after({ error: 'no repository' })).toBe('')
  expect(after({ error: undefined, totalLinesDeleted: 0 })).toBe('')
})

test.each([
  ['/trees/fix', null],
  ['', 'true'],
])('the path "%s" of a task at rest can be copied unless it is empty', async (path, isDisabled) => {
  const nothing = () => {}
  const state = { taskId: path, isPinned: false, canPin: true, isArchived: true, worktreePath: async () => path }
  render(
    <QueryClientProvider client={queryClient}>
      <TaskContextMenu {...state} onPin={nothing} onUnpin={nothing} onDelete={nothing}>
        <button>fix</button>
      </TaskContextMenu>
    </QueryClientProvider>,
  )
  fireEvent.contextMenu(screen.getByRole('button'))
  const item = await screen.findByRole('menuitem', { name: 'Copy file path' })
  await vi.waitFor(() => expect(queryClient.getQueryData(['taskPath', path])).toBe(path))
  await vi.waitFor(() => expect(item.getAttribute('aria-disabled')).toBe(isDisabled))
})
