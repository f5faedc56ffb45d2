import { withoutExcessMarks } from '#shared/excess-marks.ts'
import { isFilePage } from '#shared/file-pages.ts'

import { element, showDialog } from './dialogs.ts'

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
/** Pages ask at any moment, and the person may be typing something else. */
const NO_KEYS_MS = 500
/** A page that is shown sooner can still ask. Another one that asks in an endless loop does not keep the window busy. */
const HIDDEN_MS = 1000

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

const sleep = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** What one embedded page asks the person. It must not be able to cover the window with its questions. */
export class PageQuestions {
  readonly #getElement: () => HTMLElement
  readonly #refused = new Set<string>()
  #answeredAt = -Infinity

  /** `getElement` returns the element that shows the page now. */
  constructor(getElement: () => HTMLElement) {
    this.#getElement = getElement
  }

  /** Call this when the person, and not the page itself, loads a page. It may then ask again for what was refused. */
  forgetRefusals(): void {
    this.#refused.clear()
  }

  /** A page that is not on screen waits for the answer until it is, and holds up no other page meanwhile. */
  async allows(permission: string, url: string): Promise<boolean> {
    if (GRANTED.includes(permission)) return true
    const wish = ASKED[permission]
    if (!wish) return false
    if (isLocal(url)) return true
    for (;;) {
      // No event tells when an element becomes visible.
      while (this.#isOpen && !this.#isShown) await sleep(HIDDEN_MS)
      const answer = await inTurn(async () => {
        if (this.#refused.has(permission) || !this.#isOpen) return false
        // Another page was shown while this one waited for its turn.
        if (!this.#isShown) return undefined
        const isAllowed = await showWish(`${siteOf(url)} wants to ${wish}.`)
        if (!isAllowed) this.#refused.add(permission)
        return isAllowed
      })
      if (answer !== undefined) return answer
    }
  }

  /**
   * From the second message in a row on, the person can close the page instead of answering. Until a message is
   * answered, all other pages of its site stand still, so one that nobody can see gets an answer by itself.
   */
  async answer(message: PageMessage): Promise<PageAnswer> {
    if (!this.#isShown) await sleep(HIDDEN_MS)
    const unseen = message.messageType === 'alert' ? { text: '' } : 'cancel'
    if (!this.#isShown) return unseen
    return inTurn(async () => {
      if (!this.#isOpen) return 'close'
      if (!this.#isShown) return unseen
      const answer = await showPageMessage(message, performance.now() - this.#answeredAt < IN_A_ROW_MS)
      this.#answeredAt = performance.now()
      return answer
    })
  }

  get #isOpen(): boolean {
    return this.#getElement().isConnected
  }

  get #isShown(): boolean {
    const page = this.#getElement()
    return page.checkVisibility({ visibilityProperty: true }) && page.offsetWidth > 0
  }
}

/** A key that was pressed for something else must not answer a question that nobody has read. */
function ignoreFirstKeys(dialog: HTMLElement): void {
  const opened = performance.now()
  const ignore = (event: Event) => {
    if (performance.now() - opened >= NO_KEYS_MS) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  dialog.addEventListener('keydown', ignore, true)
}

// For the same reason, the focus is on the answer that changes nothing.

function showWish(text: string): Promise<boolean> {
  return showDialog('Allow this page?', false, ({ dialog, body, footer }, done) => {
    ignoreFirstKeys(dialog)
    body.append(element('p', {}, text))
    footer.append(
      element('button', { autofocus: true, onclick: () => done(false) }, "Don't allow"),
      element('button', { className: 'main', onclick: () => done(true) }, 'Allow'),
    )
  })
}

function showPageMessage(
  { messageType, messageText, defaultPromptText, url }: PageMessage,
  canClose: boolean,
): Promise<PageAnswer> {
  return showDialog<PageAnswer>(`${siteOf(url)} says`, 'cancel', ({ dialog, body, footer }, done) => {
    ignoreFirstKeys(dialog)
    const isPrompt = messageType === 'prompt'
    const text = withoutExcessMarks(messageText.slice(0, LONGEST_TEXT))
    const input = element('input', { type: 'text', value: defaultPromptText, autofocus: true, ariaLabel: text })
    const confirm = () => done({ text: input.value })
    input.addEventListener('focus', () => input.select())
    input.addEventListener('keydown', event => event.key === 'Enter' && confirm())
    body.append(element('p', {}, text), ...(isPrompt ? [input] : []))
    if (canClose) footer.append(element('button', { className: 'aside', onclick: () => done('close') }, 'Close page'))
    const isAlert = messageType === 'alert'
    const cancel = () => done('cancel')
    if (!isAlert) footer.append(element('button', { autofocus: !isPrompt, onclick: cancel }, 'Cancel'))
    footer.append(element('button', { className: 'main', autofocus: isAlert, onclick: confirm }, 'OK'))
  })
}
