import { withoutExcessMarks } from '#shared/excess-marks.ts'
import { isFilePage } from '#shared/file-pages.ts'

import { element, showDialog, showMessage } from './dialogs.ts'

const GRANTED = ['fullscreen', 'pointerLock']
/** Local pages get these without a question. For all others the person is asked. */
const ASKED: Record<string, string> = {
  media: 'use your camera or microphone',
  geolocation: 'know your location',
}

/** What a page shows with `alert()`, `confirm()` or `prompt()`. */
export interface PageMessage {
  messageType: 'alert' | 'confirm' | 'prompt'
  messageText: string
  defaultPromptText: string
  url: string
}
/** The person's answer, with the text for a prompt. With "close", the page must be closed without an answer. */
type PageAnswer = { text: string } | 'cancel' | 'close'

/** A message that comes sooner after the last one is one in a row. */
const IN_A_ROW_MS = 30_000
/** Longer texts take seconds to draw. */
const LONGEST_TEXT = 5000

/** Files of a working copy may be a stranger's, so they don't count as local. */
function isLocal(url: string): boolean {
  const host = URL.parse(url)?.hostname ?? ''
  if (isFilePage(url)) return false
  return host === 'localhost' || host.endsWith('.localhost') || host === '[::1]' || /^127(\.\d+){3}$/.test(host)
}

const siteOf = (url: string) => (isFilePage(url) ? 'This file' : (URL.parse(url)?.host || url).slice(0, 100))

let lastTurn: Promise<unknown> = Promise.resolve()

/** Shows the questions of all pages one after the other, so that they never lie on top of each other. */
function inTurn<T>(ask: () => Promise<T>): Promise<T> {
  const turn = lastTurn.then(ask)
  lastTurn = turn.catch(() => {})
  return turn
}

/** What one embedded page asks the person. It must not be able to cover the window with its questions. */
export class PageQuestions {
  readonly #isOpen: () => boolean
  readonly #refused = new Set<string>()
  #answeredAt = -Infinity

  /** `isOpen` tells whether the page is still there when its turn has come. */
  constructor(isOpen: () => boolean) {
    this.#isOpen = isOpen
  }

  /** Call this when the person, and not the page itself, loads a page. It may then ask again for what was refused. */
  forgetRefusals(): void {
    this.#refused.clear()
  }

  async allows(permission: string, url: string): Promise<boolean> {
    if (GRANTED.includes(permission)) return true
    const wish = ASKED[permission]
    if (!wish) return false
    if (isLocal(url)) return true
    return inTurn(async () => {
      if (this.#refused.has(permission) || !this.#isOpen()) return false
      const buttons = ['Allow', "Don't allow"]
      const text = `${siteOf(url)} wants to ${wish}.`
      const isAllowed = (await showMessage({ title: 'Allow this page?', text, buttons, alone: false })) === 0
      if (!isAllowed) this.#refused.add(permission)
      return isAllowed
    })
  }

  /** From the second message in a row on, the person can close the page instead of answering. */
  answer(message: PageMessage): Promise<PageAnswer> {
    return inTurn(async () => {
      if (!this.#isOpen()) return 'close'
      const answer = await showPageMessage(message, performance.now() - this.#answeredAt < IN_A_ROW_MS)
      this.#answeredAt = performance.now()
      return answer
    })
  }
}

function showPageMessage(
  { messageType, messageText, defaultPromptText, url }: PageMessage,
  canClose: boolean,
): Promise<PageAnswer> {
  return showDialog<PageAnswer>(`${siteOf(url)} says`, 'cancel', ({ body, footer }, done) => {
    const isPrompt = messageType === 'prompt'
    const text = withoutExcessMarks(messageText.slice(0, LONGEST_TEXT))
    const input = element('input', { type: 'text', value: defaultPromptText, autofocus: true, ariaLabel: text })
    const confirm = () => done({ text: input.value })
    input.addEventListener('focus', () => input.select())
    input.addEventListener('keydown', event => event.key === 'Enter' && confirm())
    body.append(element('p', {}, text), ...(isPrompt ? [input] : []))
    if (canClose) footer.append(element('button', { className: 'aside', onclick: () => done('close') }, 'Close page'))
    if (messageType !== 'alert') footer.append(element('button', { onclick: () => done('cancel') }, 'Cancel'))
    footer.append(element('button', { className: 'main', autofocus: !isPrompt, onclick: confirm }, 'OK'))
  })
}
