import { createGuestView, type GuestView } from '../../../shell/page/index.ts'
import { browserHistory } from './browser-history.ts'

/** Replaced as a whole by each change. */
export interface BrowserPaneState {
  currentUrl: string
  pageTitle: string
  isLoading: boolean
  /** Why the last page could not be loaded. */
  error: string | null
  canGoBack: boolean
  canGoForward: boolean
}

const EMPTY_STATE: BrowserPaneState = Object.freeze({
  currentUrl: 'about:blank',
  pageTitle: '',
  isLoading: false,
  error: null,
  canGoBack: false,
  canGoForward: false,
})

/** How the browser calls a page that was left before it was there. */
const ABORTED = -3

interface BrowserRuntimeEntry {
  view: GuestView
  state: BrowserPaneState
  /** Its tab is the one that is shown. */
  isAttached: boolean
}

/** Whether there is a page to see, and not only something to say instead. */
export function hasPage({ currentUrl, isLoading, error }: BrowserPaneState): boolean {
  return error === null && (isLoading || !['', 'about:blank'].includes(currentUrl))
}

/** The place in the page over which the one visible view lies. Its element names it by the style `anchor-name`. */
export const BROWSER_PLACE = '--browser-page'

const PLACED = {
  position: 'fixed',
  positionAnchor: BROWSER_PLACE,
  // Without a place it has no size.
  top: 'anchor(top, 0px)',
  left: 'anchor(left, 0px)',
  width: 'anchor-size(width, 0px)',
  height: 'anchor-size(height, 0px)',
}

/**
 * The embedded pages of all tasks, by the ids of their tabs. They live outside of the screens, since a page that is
 * moved within the document starts anew: a hidden one goes on, and is shown again as it was.
 */
class BrowserRuntimeRegistry {
  readonly #entries = new Map<string, BrowserRuntimeEntry>()
  readonly #listeners = new Map<string, Set<() => void>>()

  /** Shows a tab's page over its place. The address is loaded only if the tab has no page yet. */
  attach(paneId: string, initialUrl: string): void {
    const entry = this.#entries.get(paneId) ?? this.#create(paneId, initialUrl)
    entry.isAttached = true
    showOrHide(entry)
  }

  detach(paneId: string): void {
    const entry = this.#entries.get(paneId)
    if (!entry) return
    entry.isAttached = false
    showOrHide(entry)
  }

  /** Ends the page. */
  destroy(paneId: string): void {
    this.#entries.get(paneId)?.view.element.remove()
    this.#entries.delete(paneId)
    this.#listeners.delete(paneId)
  }

  navigate(paneId: string, url: string): void {
    this.#entries.get(paneId)?.view.load(url)
  }

  goBack(paneId: string): void {
    if (this.getState(paneId).canGoBack) this.#entries.get(paneId)?.view.goBack()
  }

  goForward(paneId: string): void {
    if (this.getState(paneId).canGoForward) this.#entries.get(paneId)?.view.goForward()
  }

  reload(paneId: string): void {
    this.#entries.get(paneId)?.view.reload()
  }

  getState(paneId: string): BrowserPaneState {
    return this.#entries.get(paneId)?.state ?? EMPTY_STATE
  }

  onStateChange(paneId: string, listener: () => void): () => void {
    const listeners = this.#listeners.get(paneId) ?? new Set()
    this.#listeners.set(paneId, listeners.add(listener))
    return () => void listeners.delete(listener)
  }

  #create(paneId: string, url: string): BrowserRuntimeEntry {
    const view = createGuestView(url)
    const entry = { view, state: { ...EMPTY_STATE, currentUrl: url }, isAttached: false }
    this.#entries.set(paneId, entry)
    Object.assign(view.element.style, PLACED)
    view.element.dataset.slot = 'browser-page'

    const update = (patch: Partial<BrowserPaneState> = {}) => {
      const { url: currentUrl, title: pageTitle, canGoBack, canGoForward } = view
      this.#setState(paneId, { currentUrl, pageTitle, canGoBack, canGoForward, ...patch })
    }
    let lastError: string | null = null
    view.on('started', () => {
      lastError = entry.state.error
      update({ isLoading: true, error: null })
    })
    view.on('stopped', () => update({ isLoading: false }))
    view.on('navigated', address => {
      update({ isLoading: false })
      browserHistory.add(address)
    })
    view.on('navigatedInPage', () => update())
    view.on('titled', () => update())
    view.on('failed', (code, reason) => {
      // The browser tries a failed page again by itself, and when that fails too, says only that it gave up.
      if (code === ABORTED) update({ error: lastError })
      else update({ isLoading: false, error: reason || 'Failed to load' })
    })
    document.body.append(view.element)
    return entry
  }

  #setState(paneId: string, patch: Partial<BrowserPaneState>): void {
    const entry = this.#entries.get(paneId)
    if (!entry) return
    const isSame = Object.entries(patch).every(([key, value]) => entry.state[key as keyof BrowserPaneState] === value)
    if (isSame) return
    entry.state = { ...entry.state, ...patch }
    showOrHide(entry)
    for (const listener of this.#listeners.get(paneId) ?? []) listener()
  }
}

/** A page that is not seen would keep the keyboard, and with it the keys by which the browser closes our window. */
function showOrHide({ view: { element }, state, isAttached }: BrowserRuntimeEntry): void {
  const isShown = isAttached && hasPage(state)
  element.style.visibility = isShown ? 'visible' : 'hidden'
  if (!isShown) element.blur()
}

export const browserRuntimeRegistry = new BrowserRuntimeRegistry()
