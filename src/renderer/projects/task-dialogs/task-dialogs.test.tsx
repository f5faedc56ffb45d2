/*
 * Drives the dialogs for renaming a task and adding a remote through the real modal host, with a
 * main process that gives prepared answers. The tests click and type as a user would, then look at
 * the page, at `modalStore` and at the recorded requests. Most of them are about failures: a step
 * is refused, its answer is replaced, and the same dialog is confirmed again.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'

import { err, ok } from '#shared/result.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import '../../../../tests/support/still-page.ts'
import { ModalRenderer, showModal } from '../../core/modal-host/index.ts'
import { createModal, modalRegistry, modalStore } from '../../core/modals/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { testProject, testTask } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { appState } from '../../stores/app-state/index.ts'
import { AddRemoteModal } from '../publishing/add-remote-dialog.tsx'
import { RenameTaskModal } from './rename-task-dialog.tsx'

const ids = { projectId: 'p', taskId: 'a' }
/**
 * No task is live, so renaming has to work with registered tasks alone. Fetching a remote fails
 * until a test replaces that answer.
 */
const main = connectMainProcess({
  'projects.getProjects': () => [testProject('p', { name: 'app', path: '/app' })],
  'projects.openProject': () => ok(),
  'tasks.getTasks': () => ['a', 'b'].map(id => testTask(id, { name: `task-${id}` })),
  'tasks.getLiveTasks': () => [],
  'github.getStatus': () => ({ authenticated: true, user: null, tokenSource: 'cli' }),
  'github.getOwners': () => ({ success: true, owners: [{ login: 'ada', type: 'User' }] }),
  'github.createRepository': () => ({
    success: true,
    repoUrl: 'https://github.com/ada/app',
    nameWithOwner: 'ada/app',
    defaultBranch: 'main',
  }),
  'repository.addRemote': () => ok(),
  'repository.fetch': () => ({ success: false, error: { type: 'error', message: 'no network' } }),
  'repository.getRemoteBranches': () => ({ remoteBranches: [], remotes: [], gitDefaultBranch: 'main' }),
  'repository.getLocalBranches': () => ({
    localBranches: ['develop', 'main', 'work'].map(branch => ({ type: 'local', branch })),
    currentBranch: 'main',
    isUnborn: false,
  }),
  'git.publishBranch': () => ok({ output: '' }),
})

// The components are registered directly, without lazy loading. The tasks must be loaded before a
// dialog opens, because the rename dialog looks up its task and the taken names there.
beforeAll(async () => {
  modalRegistry.renameTaskModal = createModal(RenameTaskModal)
  modalRegistry.addRemoteModal = createModal(AddRemoteModal)
  await appState.projects.load()
  await vi.waitFor(() => expect(appState.projects.projects.get('p')?.mountedProject?.taskManager.isLoaded).toBe(true))
})
// Unmounts the page after each test, so that the next one doesn't find two modal hosts.
afterEach(cleanup)

/**
 * The host is rendered before the dialog is opened. `act` lets React finish the resulting updates
 * before the test goes on.
 */
const show = (open: () => void) => {
  render(
    <QueryClientProvider client={queryClient}>
      <ModalRenderer />
    </QueryClientProvider>,
  )
  act(open)
}
const button = (name: RegExp) => screen.getByRole<HTMLButtonElement>('button', { name })

test('a task that is not live can be renamed, and the dialog shows why it fails', async () => {
  // The refused renaming below is also logged, which this test expects.
  expectLogged(/Failed to change a task/)
  main.answers['tasks.renameTask'] = () => Promise.reject(new Error('The branch is in use'))
  show(() => showModal('renameTaskModal', { ...ids, currentName: 'task-a' }))
  const field = screen.getByRole<HTMLInputElement>('textbox', { name: 'Task name' })
  const type = (value: string) => fireEvent.change(field, { target: { value } })
  // Normalized, this is `task-b`, the name of the other task, although the typed text differs from
  // it.
  type('Task B-')
  expect(screen.getByText('A task with this name already exists in this project.')).toBeDefined()
  type('Other one')
  fireEvent.click(button(/^Rename/))
  await screen.findByText('The branch is in use')
  // The field keeps the new name after the failure, in the form that it got while it was typed.
  expect(field.value).toBe('other-one')
  // The second attempt needs no new input, only another answer.
  main.answers['tasks.renameTask'] = () => testTask('a', { name: 'other-one' })
  fireEvent.click(button(/^Rename/))
  await vi.waitFor(() => expect(modalStore.isOpen).toBe(false))
})

// The first attempt creates the repository and adds the remote, then stops at the fetch. The
// second goes on from there.
test('the first remote also gets the branches to merge into, and a retry continues after the last successful step', async () => {
  const remote = { projectId: 'p', projectName: 'app', workspaceId: 'w', branchName: 'work', sourceBranch: 'develop' }
  show(() => showModal('addRemoteModal', remote))
  // The button is disabled at first, so clicking at once would do nothing.
  await vi.waitFor(() => expect(button(/Publish/).disabled).toBe(false))
  fireEvent.click(button(/Publish/))
  await screen.findByText('Failed to fetch remote: no network')
  main.answers['repository.fetch'] = () => ok()
  fireEvent.click(button(/Publish/))
  await vi.waitFor(() => expect(modalStore.isOpen).toBe(false))
  // Two confirmations, but one request each for creating and adding: the finished steps aren't
  // repeated.
  expect(main.asked('github.createRepository')).toHaveLength(1)
  expect(main.asked('repository.addRemote')).toHaveLength(1)
  // The default branch goes first, then the source branch, and the task's own branch last.
  expect(main.asked('git.publishBranch').map(([, , branch]) => branch)).toEqual(['main', 'develop', 'work'])
})

test('who closes the dialog and confirms it again waits for the repository that is being created', async () => {
  main.answers['repository.fetch'] = () => ok()
  // Counts the requests made so far, so that the check at the end is about this test alone.
  const before = main.asked('github.createRepository').length
  // Leaves the request unanswered until `release`, so that the dialog can be closed and opened
  // again in the meantime.
  const creation = main.hold('github.createRepository')
  const open = () =>
    showModal('addRemoteModal', { projectId: 'p', projectName: 'shop', workspaceId: 'w', branchName: 'work' })
  const confirm = async () => {
    await vi.waitFor(() => expect(button(/Create & Publish/).disabled).toBe(false))
    fireEvent.click(button(/Create & Publish/))
    // Makes sure that the submission is under way before the test goes on, in the first dialog as
    // in the second.
    await screen.findByText('Adding...')
  }
  show(open)
  await confirm()
  // Closes the dialog while the creation is still pending. The second dialog has to join that one.
  act(() => modalStore.closeModal())
  act(open)
  await confirm()
  creation.release()
  await vi.waitFor(() => expect(modalStore.isOpen).toBe(false))
  // One more request than before, although the user has confirmed twice.
  expect(main.asked('github.createRepository')).toHaveLength(before + 1)
})

// The first address is refused by the check and must not reach `addRemote`. The second is accepted
// and does.
test('an address that does not answer is never stored as a remote', async () => {
  main.answers['repository.checkAddress'] = () => err({ type: 'git_error', message: 'repository not found' })
  main.answers['repository.fetch'] = () => ok()
  show(() => showModal('addRemoteModal', { projectId: 'p', projectName: 'app', workspaceId: 'w', branchName: 'work' }))
  fireEvent.click(button(/Link Existing/))
  const field = await screen.findByRole('textbox', { name: 'Remote URL' })
  fireEvent.change(field, { target: { value: 'https://git.example/ap' } })
  fireEvent.click(button(/Publish/))
  await screen.findByText('Failed to reach this address: repository not found')
  // A function, because the list is read twice: after the refusal and after the success. The
  // address is the third argument of the request.
  const added = () => main.asked('repository.addRemote').map(([, , url]) => url)
  expect(added()).not.toContain('https://git.example/ap')
  main.answers['repository.checkAddress'] = () => ok()
  // The corrected address is typed into the same dialog, which has stayed open after the refusal.
  fireEvent.change(field, { target: { value: 'https://git.example/app' } })
  fireEvent.click(button(/Publish/))
  await vi.waitFor(() => expect(modalStore.isOpen).toBe(false))
  expect(added()).toContain('https://git.example/app')
})
