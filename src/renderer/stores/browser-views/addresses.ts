/** Used when the typed text is not an address. */
const SEARCH_PAGE = 'https://www.google.com/search'

/** Turns what a person typed into the address field into an address that can be loaded. */
export function sanitizeUrl(typed: string): string {
  const text = typed.trim()
  if (/^(?:https?|file):\/\//i.test(text) || text.startsWith('about:')) return text
  if (/^(?:localhost|127\.0\.0\.1)(?::\d+)?(?:\/.*)?$/i.test(text)) return `http://${text}`
  if (/^[^\s/]+\.\S+(?:\/.*)?$/.test(text)) return `https://${text}`
  return `${SEARCH_PAGE}?q=${encodeURIComponent(text)}`
}

/** Returns the address as the field shows it. */
export function displayUrl(url: string): string {
  return url === 'about:blank' ? '' : url.replace(/\/$/, '')
}
