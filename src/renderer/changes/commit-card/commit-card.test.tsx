import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { observable, runInAction } from 'mobx'
import { afterEach, expect, test, vi } from 'vitest'

import type { FileChange } from '#shared/git.ts'

import { askForFocus, stopAsking } from '../../core/focus/index.ts'
import { DiffViewStore, type TypedTexts } from '../../stores/diff-view/index.ts'
import { NOTHING_TYPED } from '../../stores/diff-view/testing.ts'
import type { GitStore } from '../../stores/git/index.ts'
import type { PrStore } from '../../stores/pull-requests/index.ts'
import { CommitCard } from './index.ts'

const task = vi.hoisted(() => ({ taskView: {}, workspace: {} }))
vi.mock('../../parts/task-context/index.ts', () => ({ useProvisionedTask: () => task }))

afterEach(() => {
  cleanup()
  stopAsking()
})

function openChanges(typed: Partial<TypedTexts> = {}) {
  const change = { path: 'a.txt', status: 'modified' } as FileChange
  const git = observable({
    unstagedFileChanges: [] as FileChange[],
    stagedFileChanges: [change],
    fileChanges: [change],
    isBranchPublished: false,
    stageFiles: () => Promise.resolve({ success: true }),
    catchUp: () => Promise.resolve(),
  })
  const pr = observable({ pullRequests: [] }) as unknown as PrStore
  const diffView = new DiffViewStore(git as unknown as GitStore, pr, { ...NOTHING_TYPED, ...typed })
  Object.assign(task, { taskView: { diffView }, workspace: { git } })
  return { git, diffView }
}

test('the button follows the branch until somebody writes a message, and the shortcut does what it says', () => {
  const { git, diffView } = openChanges()
  const run = vi.spyOn(diffView.commit, 'run').mockResolvedValue()
  render(<CommitCard section="staged" />)
  const subject = screen.getByRole('textbox', { name: 'Commit message' })
  const write = (value: string) => fireEvent.change(subject, { target: { value } })
  const confirm = () => fireEvent.keyDown(subject, { key: 'Enter', ctrlKey: true })
  const setPublished = (isPublished: boolean) =>
    act(() => runInAction(() => void (git.isBranchPublished = isPublished)))
  const label = () => screen.getByRole('button', { name: /^Commit/ }).textContent
  expect(label()).toBe('Commit')
  setPublished(true)
  expect(label()).toBe('Commit & Push')
  confirm()
  setPublished(false)
  write('Mend it')
  setPublished(true)
  write('Mend it well')
  expect(label()).toBe('Commit')
  confirm()
  expect(run.mock.calls).toEqual([['commit', 'staged']])
  write('')
  expect(label()).toBe('Commit & Push')
})

test('the form stays where somebody writes in it, until they leave it', () => {
  const { git, diffView } = openChanges()
  const { changesView, commit } = diffView
  render(<CommitCard section="staged" />)
  const subject = screen.getByRole('textbox', { name: 'Commit message' })
  const isShown = () => [changesView.formSection, changesView.expandedSections.staged]
  const agentCommits = () => act(() => runInAction(() => void git.stagedFileChanges.pop()))
  const agentStages = () =>
    act(() => runInAction(() => void git.stagedFileChanges.push({ path: 'b.txt' } as FileChange)))
  agentCommits()
  expect(isShown()).toEqual([undefined, false])
  agentStages()
  fireEvent.change(subject, { target: { value: 'Fix' } })
  agentCommits()
  expect(isShown()).toEqual(['staged', true])
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Commit' }).disabled).toBe(true)
  // Who writes another text first deletes this one.
  fireEvent.change(subject, { target: { value: '' } })
  act(() => screen.getByRole('textbox', { name: 'Description' }).focus())
  expect(isShown()).toEqual(['staged', true])

  const other = document.body.appendChild(document.createElement('button'))
  act(() => other.focus())
  expect(isShown()).toEqual([undefined, false])
  agentStages()
  act(() => commit.setSubject('Kept'))
  act(() => subject.focus())
  agentCommits()
  expect(isShown()).toEqual(['staged', true])
  other.remove()
})

test('the message for staged files is not written in the form for all of them while their text is being saved', async () => {
  let finish = (_isSaved: boolean) => {}
  const saveFiles = () => new Promise<boolean>(resolve => (finish = resolve))
  const { diffView } = openChanges({ unsavedPaths: ['a.txt'], saveFiles })
  const { commit } = diffView
  commit.setSubject('Mend it')
  render(<CommitCard section="unstaged" />)
  act(() => {
    commit.stage(['a.txt'])
    askForFocus('commit-message')
  })
  const subject = screen.getByRole('textbox', { name: 'Commit message' })
  const button = screen.getByRole<HTMLButtonElement>('button', { name: 'Commit' })
  expect([document.activeElement, button.disabled]).toEqual([document.body, true])
  await act(async () => finish(true))
  expect([document.activeElement, button.disabled]).toEqual([subject, false])
})
