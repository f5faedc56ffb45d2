const STORAGE_KEY = 'tolvan:browser-history'
const MAX_ENTRIES = 500
const MAX_SUGGESTIONS = 8
const EXCLUDED_URLS = ['', 'about:blank', 'about:newtab']

/** The pages that were visited inside Tolvan, latest first. */
export class BrowserHistoryStore {
  urls: string[] = readStored()

  add(url: string): void {
    if (EXCLUDED_URLS.includes(url)) return
    this.urls = [url, ...this.urls.filter(other => other !== url)].slice(0, MAX_ENTRIES)
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(this.urls))
    } catch {
      // If storage is not available, the history is lost when the page closes.
    }
  }

  /** Returns the latest pages whose address contains the text. */
  search(text: string): string[] {
    const query = text.trim().toLowerCase()
    return this.urls.filter(url => url.toLowerCase().includes(query)).slice(0, MAX_SUGGESTIONS)
  }
}

function readStored(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.filter(url => typeof url === 'string') : []
  } catch {
    return []
  }
}

export const browserHistory = new BrowserHistoryStore()
