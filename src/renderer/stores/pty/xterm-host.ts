let host: HTMLElement | undefined

/** Where emulators stay while no pane shows them. */
export function ensureXtermHost(): HTMLElement {
  if (host) return host
  host = document.createElement('div')
  host.dataset.terminalHost = 'true'
  host.style.cssText =
    'position: fixed; left: -10000px; top: 0; width: 1px; height: 1px; overflow: hidden; pointer-events: none; z-index: -1'
  document.body.append(host)
  return host
}
