import { showMessage } from './dialogs.ts'
import { isMac } from './keys.ts'

export interface GuestViewEvents {
  /** The first document is there: addresses can be loaded from now on. */
  ready: () => void
  started: () => void
  /** Address, title and history are up to date by then. */
  stopped: () => void
  navigated: (url: string) => void
  navigatedInPage: (url: string) => void
  titled: (title: string) => void
  failed: (code: number, reason: string) => void
}

/** An embedded browser page with a process and a history of its own. It never gets the bridge. */
export interface GuestView {
  /** Place, size and visibility are the owner's; the page loads once this is in the document. */
  readonly element: HTMLElement
  readonly url: string
  readonly title: string
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  load(url: string): void
  goBack(): void
  goForward(): void
  reload(): void
  /** Returns a function that stops listening. */
  on<E extends keyof GuestViewEvents>(event: E, listener: GuestViewEvents[E]): () => void
}

/** What is used of the browser's own element. */
interface ControlledFrame extends HTMLElement {
  src: string
  partition: string
  canGoBack(): Promise<boolean>
  canGoForward(): Promise<boolean>
  back(): Promise<boolean>
  forward(): Promise<boolean>
  reload(): void
  executeScript(details: { code: string }): Promise<unknown[]>
  addContentScripts(scripts: ContentScript[]): Promise<void>
}
interface ContentScript {
  name: string
  urlPatterns: string[]
  js: { code: string }
  allFrames: boolean
  matchAboutBlank: boolean
  runAt: 'document-start'
}
interface LoadEvent extends Event {
  url: string
  isTopLevel: boolean
  code: number
  reason: string
}
interface PermissionEvent extends Event {
  permission: string
  request: { url?: string; allow(): void; deny(): void }
}

interface FrameEvents {
  loadstart: LoadEvent
  loadcommit: LoadEvent
  loadabort: LoadEvent
  loadstop: Event
  contentload: Event
  consolemessage: Event & { message: string }
  newwindow: Event & { targetUrl: string; window: { discard(): void } }
  permissionrequest: PermissionEvent
}

const GRANTED = ['fullscreen', 'pointerLock']
/** Pages of this machine get these unasked; others, and what they lead to, only with the person's consent. */
const ASKED: Record<string, string> = {
  media: 'use your camera or microphone',
  geolocation: 'know your location',
}

/** The page tells through its console when its title has changed; the browser has no event for that. */
const TITLE_MARK = 'tolvan:title'
const WATCH_TITLE = `new MutationObserver(() => console.debug(${JSON.stringify(TITLE_MARK)}))
  .observe(document.head ?? document, { subtree: true, childList: true, characterData: true })`
/** Both end up in the window's own texts, where very long ones take seconds to draw. */
const READ_TITLE = 'document.title.slice(0, 500)'
const LONGEST_ADDRESS = 10_000

/** A page may open one window each time that the person presses something in it. */
const WATCH_PRESSES = `for (const press of ['pointerdown', 'keydown'])
  addEventListener(press, event => { globalThis.wasPressed ||= event.isTrusted }, true)`
/** A press within a frame of the page is known to the browser alone. */
const TAKE_PRESS = `(() => {
  const wasPressed = globalThis.wasPressed || navigator.userActivation.isActive
  globalThis.wasPressed = false
  return wasPressed
})()`

/** Our page gets each message of an embedded one's console, and would get to nothing else. */
const MANY_MESSAGES = 5000
const FLOOD_MS = 5000
const FLOOD = 'It wrote so much to its console that the window stood still, so it was stopped.'

/**
 * A key that is pressed in an embedded page is not heard here, and the browser answers it when the page does not: with
 * these it would close our window, and the program with it, or open others. No page in a browser gets to use them.
 */
const KEEP_KEYS_FROM_BROWSER: Omit<ContentScript, 'name'> = {
  urlPatterns: ['http://*/*', 'https://*/*'],
  js: {
    code: `addEventListener('keydown', event => {
      if (event.${isMac ? 'metaKey' : 'ctrlKey'} && /^[wnt]$/i.test(event.key)) event.preventDefault()
    }, true)`,
  },
  allFrames: true,
  matchAboutBlank: true,
  runAt: 'document-start',
}

/** Files of a working copy have a host of such a name. They can be a stranger's. */
const FILES_HOST = /^[0-9a-f]{32}\.localhost$/

function isLocal(url: string): boolean {
  const host = URL.parse(url)?.hostname ?? ''
  if (FILES_HOST.test(host)) return false
  return host === 'localhost' || host.endsWith('.localhost') || host === '[::1]' || /^127(\.\d+){3}$/.test(host)
}

async function decide(permission: string, url: string): Promise<boolean> {
  if (GRANTED.includes(permission)) return true
  const wish = ASKED[permission]
  if (!wish) return false
  if (isLocal(url)) return true
  const text = `${URL.parse(url)?.host ?? url} wants to ${wish}.`
  return (await showMessage({ title: 'Allow this page?', text, buttons: ['Allow', "Don't allow"], alone: false })) === 0
}

/** Makes a view that keeps its cookies and storage under the partition's name, over restarts too. */
export function createGuestView(url: string, partition = 'persist:tolvan-browser'): GuestView {
  const frame = document.createElement('controlledframe') as ControlledFrame
  return 'canGoBack' in frame ? embed(frame, url, partition) : offerOwnBrowser(url)
}

function createListeners() {
  const listeners: { [E in keyof GuestViewEvents]?: Set<GuestViewEvents[E]> } = {}
  return {
    on: <E extends keyof GuestViewEvents>(event: E, listener: GuestViewEvents[E]) => {
      const set = (listeners[event] ??= new Set() as NonNullable<(typeof listeners)[E]>)
      set.add(listener)
      return () => void set.delete(listener)
    },
    tell: <E extends keyof GuestViewEvents>(event: E, ...args: Parameters<GuestViewEvents[E]>) => {
      for (const listener of listeners[event] ?? []) (listener as (...all: typeof args) => void)(...args)
    },
  }
}

function embed(frame: ControlledFrame, firstUrl: string, partition: string): GuestView {
  const { on, tell } = createListeners()
  let url = firstUrl
  let title = ''
  let canGoBack = false
  let canGoForward = false
  let isReady = false
  /** A document is on its way; without one, a new address is a step inside the page. */
  let isLoading = false
  let messages = 0
  let countedFrom = performance.now()
  /** The page was left for an empty one. */
  let isFlood = false

  const readTitle = async () => {
    const [read = ''] = (await frame.executeScript({ code: READ_TITLE }).catch(() => [])) as string[]
    if (read === title) return
    title = read
    tell('titled', title)
  }
  const readHistory = async () => {
    canGoBack = await frame.canGoBack()
    canGoForward = await frame.canGoForward()
  }
  const tellStopped = async () => {
    const wasFlood = isFlood
    isFlood = false
    await Promise.all([readTitle(), readHistory()])
    tell('stopped')
    if (wasFlood) tell('failed', 0, FLOOD)
  }
  const listen = <N extends keyof FrameEvents>(name: N, listener: (event: FrameEvents[N]) => void) =>
    frame.addEventListener(name, event => listener(event as FrameEvents[N]))

  listen('loadstart', event => {
    if (!event.isTopLevel) return
    isLoading = true
    tell('started')
  })
  listen('loadcommit', event => {
    if (!event.isTopLevel) return
    url = event.url.slice(0, LONGEST_ADDRESS)
    if (isLoading) title = ''
    tell(isLoading ? 'navigated' : 'navigatedInPage', url)
    isLoading = false
  })
  listen('contentload', () => {
    frame.executeScript({ code: `${WATCH_TITLE};${WATCH_PRESSES}` }).catch(() => {
      // An error page of the browser's own takes no script, and needs none.
    })
    if (!isReady) tell('ready')
    isReady = true
  })
  listen('loadstop', () => void tellStopped())
  listen('loadabort', event => {
    if (event.isTopLevel) tell('failed', event.code, event.reason)
  })
  listen('consolemessage', ({ message }) => {
    if (message === TITLE_MARK) void readTitle()
    if (++messages < MANY_MESSAGES) return
    isFlood ||= performance.now() - countedFrom < FLOOD_MS
    if (isFlood) frame.src = 'about:blank'
    messages = 0
    countedFrom = performance.now()
  })
  listen('newwindow', event => {
    event.preventDefault()
    event.window.discard()
    void frame.executeScript({ code: TAKE_PRESS }).then(
      ([wasPressed]) => wasPressed && window.open(event.targetUrl),
      () => {},
    )
  })
  listen('permissionrequest', event => {
    event.preventDefault()
    const { request, permission } = event
    void decide(permission, request.url ?? url).then(granted => (granted ? request.allow() : request.deny()))
  })
  // Only now does the browser know the view, and a second script of the same name would count for nothing.
  const keepKeys = () => void frame.addContentScripts([{ ...KEEP_KEYS_FROM_BROWSER, name: crypto.randomUUID() }])
  frame.addEventListener('loadstart', keepKeys, { once: true })
  frame.partition = partition
  frame.src = firstUrl

  return {
    element: frame,
    get url() {
      return url
    },
    get title() {
      return title
    },
    get canGoBack() {
      return canGoBack
    },
    get canGoForward() {
      return canGoForward
    },
    load: address => {
      frame.src = address
    },
    goBack: () => void frame.back(),
    goForward: () => void frame.forward(),
    reload: () => frame.reload(),
    on,
  }
}

/** A browser that embeds no pages still opens them in a window of the person's own browser. */
function offerOwnBrowser(firstUrl: string): GuestView {
  const { on, tell } = createListeners()
  let url = firstUrl
  const element = document.createElement('div')
  element.className = 'shell-no-guest'
  const text = document.createElement('p')
  text.textContent = 'This browser cannot show pages inside Tolvan.'
  const button = document.createElement('button')
  button.textContent = 'Open in your browser'
  button.addEventListener('click', () => window.open(url))
  element.append(text, button)
  return {
    element,
    get url() {
      return url
    },
    title: '',
    canGoBack: false,
    canGoForward: false,
    load: address => {
      url = address
      tell('navigated', url)
    },
    goBack: () => {},
    goForward: () => {},
    reload: () => {},
    on,
  }
}
