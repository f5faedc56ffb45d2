import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { createGuestView } from './guest-view.ts'

beforeEach(() => {
  const { createElement } = document
  vi.spyOn(document, 'createElement').mockImplementation((name: string) => {
    const element = createElement.call(document, name)
    return name === 'controlledframe' ? Object.assign(element, { canGoBack: () => Promise.resolve(false) }) : element
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  document.body.replaceChildren()
})

function showPage() {
  const { element } = createGuestView('https://embedded.example')
  // A real frame would load the page.
  const page = document.body.appendChild(element)
  return (permission: string, url: string) =>
    new Promise<string>(resolve => {
      const request = { url, allow: () => resolve('allowed'), deny: () => resolve('denied') }
      const event = new Event('permissionrequest', { cancelable: true })
      page.dispatchEvent(Object.assign(event, { permission, request }))
    })
}

const buttons = (name: string) =>
  [...document.querySelectorAll<HTMLButtonElement>('dialog[open] button')].filter(each => each.textContent === name)

/** Presses the button, if the person is asked at all. */
async function press(name: string | undefined) {
  if (name) await vi.waitFor(() => buttons(name)[0]!.click())
}

test.each([
  ['media', 'http://localhost:5173/', undefined, 'allowed'],
  ['geolocation', 'http://127.0.0.1/', undefined, 'allowed'],
  ['media', `http://${'0f'.repeat(16)}.localhost:4000/a-strangers-file.html`, "Don't allow", 'denied'],
  ['media', 'https://meet.example/room', 'Allow', 'allowed'],
  ['media', 'https://meet.example/room', "Don't allow", 'denied'],
  ['geolocation', 'https://localhost.example/', "Don't allow", 'denied'],
  ['media', 'http://127.0.0.1.example/', "Don't allow", 'denied'],
  ['fullscreen', 'https://video.example/', undefined, 'allowed'],
  ['download', 'http://localhost/', undefined, 'denied'],
])('%s for %s, answered with %s, is %s', async (permission, url, answer, outcome) => {
  const wish = showPage()(permission, url)
  await press(answer)
  expect(await wish).toBe(outcome)
})

test('a page cannot cover the window with questions', async () => {
  const [wish, other] = [showPage(), showPage()]
  const site = 'https://meet.example/'
  const wishes = [wish('media', site), wish('media', site), other('media', site)]
  await vi.waitFor(() => expect(buttons('Allow')).toHaveLength(1))
  await press("Don't allow")
  expect(await Promise.all(wishes.slice(0, 2))).toEqual(['denied', 'denied'])
  // Only the other page may still ask.
  await press('Allow')
  expect(await wishes[2]).toBe('allowed')
  expect(await wish('media', site)).toBe('denied')
})

test('a page can open a window in the browser only after a press in it', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const { element } = createGuestView('https://embedded.example')
  const presses = [false, true, false]
  Object.assign(element, { executeScript: async () => [presses.shift()] })
  for (const targetUrl of ['/ad', '/wanted', '/another']) {
    const event = new Event('newwindow', { cancelable: true })
    element.dispatchEvent(Object.assign(event, { targetUrl, window: { discard: () => {} } }))
  }
  await vi.waitFor(() => expect(presses).toEqual([]))
  expect(open.mock.calls).toEqual([['/wanted']])
})

test.each([
  ['stopped', 4, true],
  ['left alone', 6, false],
])('a page that writes 5000 messages to its console is %s after %i s', async (_, seconds, isStopped) => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(0)
  const view = createGuestView('https://embedded.example')
  const frame = Object.assign(view.element as HTMLIFrameElement, {
    executeScript: async () => [],
    canGoForward: async () => false,
  })
  const failed = vi.fn<(code: number, reason: string) => void>()
  view.on('failed', failed)
  now.mockReturnValue(seconds * 1000)
  for (let n = 0; n < 5000; n++) frame.dispatchEvent(Object.assign(new Event('consolemessage'), { message: 'x' }))
  expect(frame.src).toBe(isStopped ? 'about:blank' : 'https://embedded.example')
  const stopped = new Promise<void>(resolve => view.on('stopped', resolve))
  frame.dispatchEvent(new Event('loadstop'))
  await stopped
  expect(failed.mock.calls).toEqual(isStopped ? [[0, expect.stringContaining('console')]] : [])
})
