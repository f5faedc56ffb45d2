import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'

import { Dialog } from '../../core/ui/index.ts'
import { ConfirmActionDialog } from './confirm-action-dialog.tsx'

afterEach(cleanup)
afterEach(() => void vi.useRealTimers())

/** Opens the dialog and returns whether its button can be pressed. */
function ask(findWarning: () => Promise<string | undefined>): () => boolean {
  const props = { title: 'Delete task', description: '', confirmLabel: 'Delete', findWarning }
  render(
    <Dialog open>
      <ConfirmActionDialog {...props} onSuccess={() => {}} onClose={() => {}} />
    </Dialog>,
  )
  return () => !screen.getByRole<HTMLButtonElement>('button', { name: /^Delete/ }).disabled
}

test('nothing is confirmed before it is known what would be lost', async () => {
  let answer: (warning: string) => void = () => {}
  const canConfirm = ask(() => new Promise(resolve => (answer = resolve)))
  expect(canConfirm()).toBe(false)
  await act(async () => answer('changes in a.txt'))
  expect(screen.getByText('changes in a.txt')).toBeDefined()
  expect(canConfirm()).toBe(true)
})

test('a host that never answers does not keep the person from going on', async () => {
  vi.useFakeTimers()
  const canConfirm = ask(() => new Promise(() => {}))
  await act(async () => void vi.advanceTimersByTime(20_000))
  expect(screen.getByText(/could not be found out/)).toBeDefined()
  expect(canConfirm()).toBe(true)
})
