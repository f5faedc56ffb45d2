import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, createEvent, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { Dialog, DialogContent } from '../../core/ui/index.ts'
import { FeedbackModal } from './feedback-dialog.tsx'
import { buildFeedbackContent, sendFeedback } from './feedback.ts'

afterEach(cleanup)

test.each([
  ['', null, '', 'It jumps'],
  ['', null, ' 1.4.0 ', 'It jumps\n\nTolvan Version: 1.4.0'],
  [' a@b.c ', { login: 'ada', name: null }, '', 'It jumps\n\nContact: a@b.c\nGitHub: @ada'],
  ['  ', { login: 'ada', name: 'Ada L.' }, '1', 'It jumps\n\nGitHub: Ada L. (@ada)\nTolvan Version: 1'],
  ['', { login: '', name: 'Ada L.' }, '', 'It jumps\n\nGitHub: Ada L.'],
])('feedback says who wrote it, as far as that is known (%j, %j, %j)', (contactEmail, githubUser, appVersion, text) => {
  expect(buildFeedbackContent({ feedback: ' It jumps\n', contactEmail, githubUser, appVersion })).toBe(text)
})

test('only pictures are attached, and a failure loses nothing', async () => {
  expectLogged(/Failed to submit feedback/)
  connectMainProcess({ 'app.getAppVersion': () => '1.4.0' })
  const statuses = [400, 204]
  const sent: FormData[] = []
  vi.stubGlobal('fetch', async (_: string, { body }: { body: FormData }) => {
    sent.push(body)
    return new Response(null, { status: statuses.shift() })
  })
  const onSuccess = vi.fn()
  const open = () =>
    render(
      <QueryClientProvider client={queryClient}>
        <Dialog open>
          <DialogContent>
            <FeedbackModal onSuccess={onSuccess} onClose={() => {}} />
          </DialogContent>
        </Dialog>
      </QueryClientProvider>,
    )
  open()
  const field = screen.getByRole('textbox', { name: 'Feedback details' })
  const send = () => screen.getByRole<HTMLButtonElement>('button', { name: /^Send Feedback/ })
  const names = () => screen.queryAllByRole('img').map(image => image.getAttribute('alt'))
  const picture = (name: string) => new File(['x'], name, { type: 'image/png' })
  const files = [picture('a.png'), new File(['x'], 'notes.txt', { type: 'text/plain' }), picture('b.png')]

  const dataTransfer = { types: ['Files'], files }
  fireEvent.dragEnter(field, { dataTransfer })
  fireEvent.dragEnter(send(), { dataTransfer })
  fireEvent.dragLeave(field, { dataTransfer })
  expect(screen.getByText('Drop image here')).toBeTruthy()
  const drop = createEvent.drop(field, { dataTransfer })
  fireEvent(field, drop)
  expect([drop.defaultPrevented, screen.queryByText('Drop image here'), names()]).toEqual([
    true,
    null,
    ['a.png', 'b.png'],
  ])
  const paste = createEvent.paste(field, { clipboardData: { files: [picture('b.png')] } })
  fireEvent(field, paste)
  fireEvent.click(screen.getByRole('button', { name: 'Remove a.png' }))
  expect([paste.defaultPrevented, names()]).toEqual([false, ['b.png', 'b.png']])

  fireEvent.change(field, { target: { value: '  ' } })
  expect(send().disabled).toBe(true)
  fireEvent.change(field, { target: { value: 'It jumps' } })
  await act(async () => send().click())
  expect(screen.getByRole('alert').textContent).toBe('Unable to send feedback. Please try again.')
  expect([onSuccess.mock.calls.length, names()]).toEqual([0, ['b.png', 'b.png']])
  await act(async () => send().click())
  expect(onSuccess).toHaveBeenCalledOnce()
  expect(sent.map(body => [...body.keys()])).toEqual([
    ['content', 'file0', 'file1'],
    ['content', 'file0', 'file1'],
  ])
  expect(sent[1]?.get('content')).toBe('It jumps\n\nTolvan Version: 1.4.0')

  // Closed by mistake.
  const value = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Feedback details' }).value
  for (const text of ['', 'It jumps again']) {
    cleanup()
    open()
    expect(value()).toBe(text)
    fireEvent.change(screen.getByRole('textbox', { name: 'Feedback details' }), { target: { value: 'It jumps again' } })
  }
})

test('a text that is too long for a message is also attached, after the pictures', async () => {
  const sent: (string | FormData)[] = []
  vi.stubGlobal('fetch', async (_: string, { body }: { body: string | FormData }) => {
    sent.push(body)
    return new Response()
  })
  const longest = 'a'.repeat(2000)
  await sendFeedback(longest, [])
  expect(sent).toEqual([JSON.stringify({ content: longest })])

  const lines = 'It jumps 😀\n'.repeat(160).trimEnd()
  for (const text of [`${longest}b`, lines]) {
    await sendFeedback(text, [new File(['x'], 'a.png', { type: 'image/png' })])
    const form = sent.at(-1) as FormData
    const [message, attached] = [form.get('content') as string, form.get('file1') as File]
    expect([...form.keys()]).toEqual(['content', 'file0', 'file1'])
    expect([attached.name, await attached.text()]).toEqual(['feedback.txt', text])
    expect(text.startsWith(message)).toBe(true)
    // A form sends each line break as two characters.
    const length = message.replaceAll('\n', '\r\n').length
    expect([length > 1980, length <= 2000]).toEqual([true, true])
  }
})
