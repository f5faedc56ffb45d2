import { createGuestView, type GuestView } from '../../../shell/page/index.ts'
import { browserHistory } from './browser-history.ts'

/** Every change replaces the whole object. */
export interface BrowserPaneState {
  currentUrl: string
  pageTitle: string
  isLoading: boolean
  /** Why the last page failed to load. */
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

/** The browser's error code for a page that was left before it had loaded. */
const ABORTED = -3

interface BrowserRuntimeEntry {
  view: GuestView
  state: BrowserPaneState
  /** Whether its tab is shown. */
  isAttached: boolean
}

/** Whether there is a page to show, instead of a hint or an error. */
export function hasPage({ currentUrl, isLoading, error }: BrowserPaneState): boolean {
  return error === null && (isLoading || !['', 'about:blank'].includes(currentUrl))
}

/**
 * Name of the CSS anchor over which the visible page is placed. The element in the browser panel has it as its
 * `anchor-name`.
 */
export const BROWSER_PLACE = '--browser-page'

const PLACED = {
  position: 'fixed',
  positionAnchor: BROWSER_PLACE,
  // Without an anchor the size is 0.
  top: 'anchor(top, 0px)',
  left: 'anchor(left, 0px)',
  width: 'anchor-size(width, 0px)',
  height: 'anchor-size(height, 0px)',
}

/**
 * The embedded pages of all tasks, by the ids of their tabs. They live outside the screens, because moving an embedded
 * page within the document reloads it. A hidden page keeps running, and is shown again as it was.
 */
class BrowserRuntimeRegistry {
  readonly #entries = new Map<string, BrowserRuntimeEntry>()
  readonly #listeners = new Map<string, Set<() => void>>()

  /** Shows a tab's page at the anchor. `initialUrl` is only loaded if the tab has no page yet. */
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

  /** Closes the page. */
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
      // The browser retries a failed page by itself. If that fails too, it only reports "aborted", so the first error
      // is kept.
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

/**
 * A hidden page would otherwise keep the focus, and the browser would handle keys such as Ctrl+W, which closes our
 * window.
 */
function showOrHide({ view: { element }, state, isAttached }: BrowserRuntimeEntry): void {
  const isShown = isAttached && hasPage(state)
  element.style.visibility = isShown ? 'visible' : 'hidden'
  if (!isShown) element.blur()
}

export const browserRuntimeRegistry = new BrowserRuntimeRegistry()
