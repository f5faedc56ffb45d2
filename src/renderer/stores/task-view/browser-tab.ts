/** A tab of the task's browser panel. */
export interface BrowserTab {
  id: string
  url: string
  title: string
}

export function makeTab(url = 'about:blank'): BrowserTab {
  return { id: crypto.randomUUID(), url, title: '' }
}
