import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { createGuestView } from './guest-view.ts'

beforeEach(() => {
  const { createElement } = document
  vi.spyOn(document, 'createElement').mockImplementation((name: string) => {
    const element = createElement.call(document, name)
    if (name !== 'controlledframe') return element
    // Elements have no size here.
    Object.defineProperty(element, 'offsetWidth', { value: 900 })
    return Object.assign(element, { canGoBack: () => Promise.resolve(false) })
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

/** Shows a message of the page. Returns its answer, which is null for "Cancel". */
const message = (page: HTMLElement, messageType: 'alert' | 'confirm' | 'prompt', messageText: string) =>
  new Promise<string | null | undefined>(resolve => {
    const dialog = { ok: resolve, cancel: () => resolve(null) }
    const details = { dialog, messageType, messageText, defaultPromptText: 'Ada', url: 'https://meet.example/' }
    page.dispatchEvent(Object.assign(new Event('dialog', { cancelable: true }), details))
  })

test('a page that is not on screen is answered by itself, and its wishes wait without holding up others', async () => {
  const [ask, askOther] = [showPage(), showPage()]
  const [hidden, other] = document.querySelectorAll<HTMLElement>('controlledframe')
  hidden!.style.visibility = 'hidden'
  const wish = ask('media', 'https://meet.example/')
  expect(await message(hidden!, 'confirm', 'Delete all?')).toBeNull()
  expect(await message(hidden!, 'alert', 'Done')).toBe('')
  expect(document.querySelector('dialog[open]')).toBeNull()
  const otherWish = askOther('media', 'https://meet.example/')
  await press('Allow')
  expect(await otherWish).toBe('allowed')
  const question = message(other!, 'confirm', 'Really?')
  await press('OK')
  expect(await question).not.toBeNull()

  hidden!.style.visibility = 'visible'
  await press('Allow')
  expect(await wish).toBe('allowed')
})

test('what is typed when a page begins to ask does not answer it', async () => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(0)
  const ask = showPage()
  const page = document.querySelector<HTMLElement>('controlledframe')!
  const shown = (text: string) =>
    vi.waitFor(() => {
      const dialog = document.querySelector('dialog[open]')
      expect(dialog?.textContent).toContain(text)
      return [...dialog!.querySelectorAll<HTMLElement>('button, input')].find(({ autofocus }) => autofocus)!
    })
  const pressEnter = (target: HTMLElement) =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))

  const answer = message(page, 'prompt', 'Name?')
  const field = await shown('Name?')
  expect(pressEnter(field)).toBe(false)
  now.mockReturnValue(500)
  expect(pressEnter(field)).toBe(true)
  expect(await answer).toBe('Ada')

  // Enter presses the button with the focus.
  const question = message(page, 'confirm', 'Delete all?')
  const cancel = await shown('Delete all?')
  expect([cancel.textContent, pressEnter(cancel)]).toEqual(['Cancel', false])
  cancel.click()
  expect(await question).toBeNull()
  const wish = ask('geolocation', 'https://meet.example/')
  const refuse = await shown('your location')
  expect([refuse.textContent, pressEnter(refuse)]).toEqual(["Don't allow", false])
  refuse.click()
  expect(await wish).toBe('denied')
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
