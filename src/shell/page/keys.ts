export const isMac = /Mac/.test(navigator.platform)

/** Whether an event is this combination, written as "Shift+Mod+N". */
export function matches(event: KeyboardEvent, keys: string): boolean {
  const parts = keys.split('+')
  const wanted = (name: string) => parts.includes(name)
  const mod = isMac ? event.metaKey : event.ctrlKey
  const other = isMac ? event.ctrlKey : event.metaKey
  return (
    event.key.toLowerCase() === parts.at(-1)?.toLowerCase() &&
    mod === wanted('Mod') &&
    !other &&
    event.altKey === wanted('Alt') &&
    event.shiftKey === wanted('Shift')
  )
}

/**
 * Would close the window, and the program with it, or bring up parts of the browser that no program's window has: other
 * windows, history, printing, a search bar.
 */
const BROWSER_KEYS = [
  ...['W', 'N', 'T', 'H', 'J', 'U', 'P', 'S', 'O', 'D', 'F', 'G'].map(key => `Mod+${key}`),
  ...['W', 'N', 'T', 'O', 'B', 'D', 'Delete'].map(key => `Shift+Mod+${key}`),
  'F7',
]

export function keepFromBrowser(event: KeyboardEvent): void {
  if (BROWSER_KEYS.some(keys => matches(event, keys))) event.preventDefault()
}

/** Fields, editors and terminals undo and redo by themselves, and have the browser's menu for text. */
export function isEditing(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false
  return target.isContentEditable || target.matches('input, textarea, select') || target.closest('.xterm') !== null
}
