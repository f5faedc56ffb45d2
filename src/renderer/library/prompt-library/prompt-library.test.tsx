/*
 * Runs the list, its dialog and the toasts together against a simulated main process that reads
 * and writes the array `stored`. Each test starts with the prompts a, b and c, and compares the
 * titles on screen with a string such as "b a c". Prompts are moved with the arrow keys on their
 * drag handles. Where saving fails or is slow, the tests also check what ended up in `stored`.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { beforeEach, expect, test, vi } from 'vitest'

import type { PromptLibraryPrompt } from '#shared/prompts.ts'

import { ModalRenderer } from '../../core/modal-host/index.ts'
import { createModal, modalRegistry, modalStore } from '../../core/modals/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { Toaster } from '../../core/toast/index.ts'
import { PromptLibraryView } from './index.ts'
import { PromptModal } from './prompt-dialog.tsx'

// A simulated DOM has no layout and reports a height of 0, so the list is given a fixed one.
vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(500)
// Registered directly, without the lazy import that the application uses.
modalRegistry.promptModal = createModal(PromptModal)
const main = connectMainProcess()

let stored: PromptLibraryPrompt[]
beforeEach(() => {
  cleanup()
  // The tests share this client, and the list counts as fresh for minutes, so one test would
  // otherwise see the list of another.
  queryClient.clear()
  stored = ['a', 'b', 'c'].map(id => ({ id, title: id, prompt: `Do ${id}` }))
  main.answers['promptLibrary.get'] = () => stored
  // `void` makes the answer undefined, but the assignment still happens.
  main.answers['promptLibrary.update'] = prompts => void (stored = prompts)
})

const show = () =>
  render(
    <QueryClientProvider client={queryClient}>
      <PromptLibraryView />
      <ModalRenderer />
      <Toaster />
    </QueryClientProvider>,
  )
const shown = () => [...document.querySelectorAll('[data-row-name]')].map(({ textContent }) => textContent).join(' ')
const become = (titles: string) => vi.waitFor(() => expect(shown()).toBe(titles))
const moveByKey = (title: string, key: string) =>
  fireEvent.keyDown(screen.getByRole('button', { name: `Drag to reorder ${title}` }), { key })

test('a library that cannot be loaded is not empty, and takes no new prompt that would replace it', async () => {
  main.answers['promptLibrary.get'] = () => Promise.reject(new Error('The disk is gone'))
  show()
  expect((await screen.findByRole('alert')).textContent).toContain('The disk is gone')
  const create = screen.getByRole<HTMLButtonElement>('button', { name: 'New Prompt' })
  expect(create.disabled).toBe(true)
  main.answers['promptLibrary.get'] = () => stored
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await become('a b c')
  expect(create.disabled).toBe(false)
})

test('a change that could not be saved is undone, and can be repeated on the list as it is by then', async () => {
  show()
  await become('a b c')
  const save = main.answers['promptLibrary.update']
  main.answers['promptLibrary.update'] = () => Promise.reject(new Error('The disk is full'))
  moveByKey('c', 'ArrowUp')
  const repeat = await screen.findByRole('button', { name: 'Try again' })
  // The move was shown at once as "a c b", and the failed save puts the old order back.
  await become('a b c')
  main.answers['promptLibrary.update'] = save
  moveByKey('a', 'ArrowDown')
  await become('b a c')
  // The repeated change is "c to the place of b", not "c up by one". In "b a c" the place of b is
  // the first, so the result is "c b a" and not "b c a".
  fireEvent.click(repeat)
  await become('c b a')
  await vi.waitFor(() => expect(stored.map(({ id }) => id)).toEqual(['c', 'b', 'a']))
})

test('several moves in a row are saved in order, even if saving is slow', async () => {
  show()
  await become('a b c')
  // Holds back the answers, so that the second move is made before the first is saved.
  const { release } = main.hold('promptLibrary.update')
  moveByKey('a', 'ArrowDown')
  await become('b a c')
  moveByKey('a', 'ArrowDown')
  await become('b c a')
  // `getByText` throws if the text is missing, so this is a check by itself.
  screen.getByText('Position 3 of 3')
  release()
  // Moves are on screen before they are saved, so only the end of all mutations shows that
  // `stored` is final.
  await vi.waitFor(() => expect(queryClient.isMutating()).toBe(0))
  expect(stored.map(({ id }) => id)).toEqual(['b', 'c', 'a'])
  expect(shown()).toBe('b c a')
})

// The second value is what the Prompt field holds when there is no draft.
test.each([
  ['New Prompt', ''],
  ['Edit a', 'Do a'],
])('what was typed after "%s" and closed by mistake is there again, unless it was cancelled', async (name, before) => {
  show()
  await become('a b c')
  const open = async () => {
    fireEvent.click(screen.getByRole('button', { name }))
    return screen.findByRole<HTMLTextAreaElement>('textbox', { name: 'Prompt' })
  }
  const close = (key: () => void) => {
    key()
    return vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  }
  fireEvent.change(await open(), { target: { value: 'Long text' } })
  await close(() => fireEvent.keyDown(document.activeElement!, { key: 'Escape' }))
  expect((await open()).value).toBe('Long text')
  await close(() => fireEvent.click(screen.getByRole('button', { name: 'Cancel' })))
  expect((await open()).value).toBe(before)
  // The modal store outlives the test, so the dialog must not stay open in it.
  await close(() => modalStore.closeModal())
})

test('while only a part of the prompts is shown, they keep their order', async () => {
  show()
  await become('a b c')
  const search = screen.getByRole('textbox', { name: 'Search prompts' })
  // Upper case, and found only in the text "Do b", so this covers both the ignored case and the
  // search beyond titles.
  fireEvent.change(search, { target: { value: 'DO B' } })
  await become('b')
  expect(screen.queryByRole('button', { name: /^Drag/ })).toBeNull()
  fireEvent.change(search, { target: { value: 'nothing' } })
  await screen.findByText('No prompts match your search.')
})
