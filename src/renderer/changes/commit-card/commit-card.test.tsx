import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { observable, runInAction } from 'mobx'
import { afterEach, expect, test, vi } from 'vitest'

import { DiffViewStore } from '../../stores/diff-view/index.ts'
import { NOTHING_TYPED } from '../../stores/diff-view/testing.ts'
import type { GitStore } from '../../stores/git/index.ts'
import type { PrStore } from '../../stores/pull-requests/index.ts'
import { CommitCard } from './index.ts'

const task = vi.hoisted(() => ({ taskView: {} }))
vi.mock('../../parts/task-context/index.ts', () => ({ useProvisionedTask: () => task }))

afterEach(cleanup)

function openChanges() {
  const git = observable({ unstagedFileChanges: [], stagedFileChanges: [], isBranchPublished: false })
  const pr = observable({ pullRequests: [] }) as unknown as PrStore
  const diffView = new DiffViewStore(git as unknown as GitStore, pr, NOTHING_TYPED)
  task.taskView = { diffView }
  return { git, diffView }
}

test('the shortcut does what the button says, even if the branch was published in the meantime', () => {
  const { git, diffView } = openChanges()
  const run = vi.spyOn(diffView.commit, 'run').mockResolvedValue()
  render(<CommitCard />)
  act(() => runInAction(() => void (git.isBranchPublished = true)))
  const subject = screen.getByRole('textbox', { name: 'Commit message' })
  const confirm = () => fireEvent.keyDown(subject, { key: 'Enter', ctrlKey: true })
  confirm()
  fireEvent.change(subject, { target: { value: 'Mend it' } })
  confirm()
  expect(screen.getByRole('button', { name: 'Commit' })).toBeDefined()
  expect(run.mock.calls).toEqual([['commit', 'staged']])
})

test('the message gets the focus after a click that leads there, and else only if nothing has it', () => {
  const { diffView } = openChanges()
  const button = document.createElement('button')
  document.body.append(button)
  const takesFocus = () => {
    render(<CommitCard />)
    const hasFocus = document.activeElement === screen.getByRole('textbox', { name: 'Commit message' })
    cleanup()
    return hasFocus
  }
  expect(takesFocus()).toBe(true)
  diffView.setHasKeyboard(true)
  expect(takesFocus()).toBe(false)
  diffView.setHasKeyboard(false)
  button.focus()
  expect(takesFocus()).toBe(false)
  button.dataset.leadsTo = 'commit-message'
  expect(takesFocus()).toBe(true)
  button.remove()
})
