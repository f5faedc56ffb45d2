const KEY = 'tolvan:tab-on-trial'
/** Long enough for a large document to be parsed and drawn. */
const TRIAL_MS = 10_000

/**
 * Finds out which tab has stopped the window, so that it is not restored at each start. A tab is on trial after it was
 * shown. If the window ended in this time without a farewell, the tab is to blame.
 */
export class TabGuard {
  readonly #culprit = localStorage.getItem(KEY)
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor() {
    localStorage.removeItem(KEY)
    addEventListener('pagehide', () => localStorage.removeItem(KEY))
  }

  /** Call this when a tab is about to be shown. */
  watch(tabId: string): void {
    clearTimeout(this.#timer)
    localStorage.setItem(KEY, tabId)
    // If the window does nothing else than to draw the tab, this never runs.
    this.#timer = setTimeout(() => localStorage.removeItem(KEY), TRIAL_MS)
  }

  hasStoppedWindow(tabId: string): boolean {
    return tabId === this.#culprit
  }
}

export const tabGuard = new TabGuard()
