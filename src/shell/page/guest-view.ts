import { showMessage } from './dialogs.ts'
import { isMac } from './keys.ts'

export interface GuestViewEvents {
  /** The first document has loaded: from now on, other addresses can be loaded. */
  ready: () => void
  started: () => void
  /** Address, title and history are up to date when this is called. */
  stopped: () => void
  navigated: (url: string) => void
  navigatedInPage: (url: string) => void
  titled: (title: string) => void
  failed: (code: number, reason: string) => void
}

/** An embedded browser page with its own process and history. It never gets the bridge. */
export interface GuestView {
  /** The owner sets its place, size and visibility. The page loads once this element is in the document. */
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

/** The parts of the browser's own element that are used here. */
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
/** Local pages get these without a question. For all others the person is asked. */
const ASKED: Record<string, string> = {
  media: 'use your camera or microphone',
  geolocation: 'know your location',
}

/** The page reports changes of its title through its console, because the browser has no event for them. */
const TITLE_MARK = 'tolvan:title'
const WATCH_TITLE = `new MutationObserver(() => console.debug(${JSON.stringify(TITLE_MARK)}))
  .observe(document.head ?? document, { subtree: true, childList: true, characterData: true })`
/** Both are shown in the window, where very long texts take seconds to draw. */
const READ_TITLE = 'document.title.slice(0, 500)'
const LONGEST_ADDRESS = 10_000

/** A page may open one window for each time that the person presses something in it. */
const WATCH_PRESSES = `for (const press of ['pointerdown', 'keydown'])
  addEventListener(press, event => { globalThis.wasPressed ||= event.isTrusted }, true)`
/** Only the browser knows about a press inside a frame of the page. */
const TAKE_PRESS = `(() => {
  const wasPressed = globalThis.wasPressed || navigator.userActivation.isActive
  globalThis.wasPressed = false
  return wasPressed
})()`

/** Our page receives every console message of an embedded page. With too many it could do nothing else. */
const MANY_MESSAGES = 5000
const FLOOD_MS = 5000
const FLOOD = 'It wrote so much to its console that the window stood still, so it was stopped.'

/** What people do in any page: copy, search, zoom, edit text. The window gets none of these keys. */
const PAGE_KEYS = '/^([acfpvxy0=+-]|(Shift)?(z|arrow.*|home|end|backspace|delete))$/'

/**
 * Keys pressed in an embedded page do not reach our page, and the browser handles those that the embedded page ignores.
 * These would close our window, and the program with it, open other windows, or reload our page instead of that one. So
 * they are reported through the console. Embedded pages have consoles of their own and never see `secret`, so they can't
 * press the window's keys themselves.
 */
const reportKeys = (secret: string) => `{
  const report = event => {
    if (!event.isTrusted) return
    event.preventDefault()
    const { key, code, ctrlKey, shiftKey, altKey, metaKey, repeat } = event
    const press = { key, code, ctrlKey, shiftKey, altKey, metaKey, repeat }
    console.debug(${JSON.stringify(secret)} + JSON.stringify(press))
  }
  const isChord = event => event.${isMac ? 'metaKey' : 'ctrlKey || event.altKey && !event.getModifierState("AltGraph")'}
  // In any browser these are reserved, so no page misses them.
  addEventListener('keydown', event => {
    const isReserved = isChord(event) && ['w', 'n', 't'].includes(event.key.toLowerCase())
    if (isReserved && !event.defaultPrevented) report(event)
  }, true)
  addEventListener('keydown', event => {
    const isForPage = ${PAGE_KEYS}.test((event.shiftKey ? 'Shift' : '') + event.key.toLowerCase())
    const isForWindow = isChord(event) && (!isForPage || event.ctrlKey && event.altKey)
    if (!event.defaultPrevented && (event.key === 'F5' || isForWindow)) report(event)
  })
}`
const keysScript = (code: string): ContentScript => ({
  // The browser ignores a second script with the same name.
  name: crypto.randomUUID(),
  urlPatterns: ['http://*/*', 'https://*/*'],
  js: { code },
  allFrames: true,
  matchAboutBlank: true,
  runAt: 'document-start',
})

/**
 * Host names under which files of a working copy are served. Their content may be a stranger's, so they don't count as
 * local.
 */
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

/** Creates a view. Its cookies and storage belong to the partition and outlive restarts. */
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
  /** True while a document loads. A new address at any other time is a navigation within the page. */
  let isLoading = false
  let messages = 0
  let countedFrom = performance.now()
  /** The page was replaced by an empty one because it wrote too much to its console. */
  let isFlood = false

  const secret = crypto.randomUUID()
  const keys = reportKeys(secret)
  const press = (init: KeyboardEventInit) => {
    const isReload = init.key === 'F5' || (init.key?.toLowerCase() === 'r' && (isMac ? init.metaKey : init.ctrlKey))
    if (isReload) frame.reload()
    else frame.dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true }))
  }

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
    // The first page may load before the browser has accepted the script for keys. Running it twice has no other effect.
    frame.executeScript({ code: `${WATCH_TITLE};${WATCH_PRESSES};${keys}` }).catch(() => {
      // The browser's own error pages accept no script, and need none.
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
    if (message.startsWith(secret)) press(JSON.parse(message.slice(secret.length)) as KeyboardEventInit)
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
  // The browser accepts scripts only once the view exists.
  frame.addEventListener('loadstart', () => void frame.addContentScripts([keysScript(keys)]), { once: true })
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

/** For browsers without embedded pages: offers to open the address in the person's own browser. */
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
