import {
  menuCheckForUpdatesChannel,
  menuCloseTabChannel,
  menuOpenSettingsChannel,
  menuRedoChannel,
  menuUndoChannel,
} from '#shared/events.ts'
import { PRODUCT_NAME } from '#shared/product.ts'
import type { Menu, MenuItem, MenuRole } from '#shared/shell.ts'
import type { ShortcutKey } from '#shared/shortcuts.ts'

import { TOLVAN_DOCS_URL, TOLVAN_RELEASES_URL } from '../env/index.ts'
import { events } from '../events/index.ts'
import { log } from '../log/index.ts'
import { shell } from '../shell/index.ts'

const separator: MenuItem = { type: 'separator' }
const roles = (...names: MenuRole[]): MenuItem[] => names.map(role => ({ type: 'role', role }))
const action = (id: string, label: string, accelerator?: string): MenuItem => ({
  type: 'action',
  id,
  label,
  accelerator,
})
/** An item that does the same as a shortcut of the window, whose keys the person may have changed. */
const likeShortcut = (shortcut: ShortcutKey, id: string, label: string): MenuItem => ({
  type: 'action',
  id,
  label,
  shortcut,
})

/** The menu for a platform. Only macOS has an application menu; elsewhere its items are in File and Help. */
export function applicationMenu(platform: NodeJS.Platform): Menu[] {
  const settings = likeShortcut('settings', 'settings', 'Settings…')
  const updates = action('updates', 'Check for Updates…')
  const links = [
    ...(TOLVAN_DOCS_URL ? [action('docs', 'Docs')] : []),
    ...(TOLVAN_RELEASES_URL ? [action('changelog', 'Changelog')] : []),
  ]
  const help = (...items: MenuItem[]): Menu[] => (items.length > 0 ? [{ label: 'Help', items }] : [])
  const edit = (redo: string): Menu => ({
    label: 'Edit',
    items: [
      action('undo', 'Undo', 'Mod+Z'),
      action('redo', 'Redo', redo),
      separator,
      ...roles('cut', 'copy', 'paste', ...(platform === 'darwin' ? (['pasteAndMatchStyle'] as const) : []), 'delete'),
      ...roles('selectAll'),
    ],
  })
  const view: Menu = {
    label: 'View',
    items: [
      ...roles('reload', 'forceReload', 'toggleDevTools'),
      separator,
      ...roles('resetZoom', 'zoomIn', 'zoomOut'),
      separator,
      ...roles('toggleFullScreen'),
    ],
  }
  const window: Menu = { label: 'Window', items: roles('minimise', 'close') }

  if (platform === 'darwin') {
    const about = action('about', `About ${PRODUCT_NAME}`)
    return [
      { label: PRODUCT_NAME, items: [about, separator, settings, updates, separator, ...roles('quit')] },
      { label: 'File', items: [likeShortcut('tabClose', 'closeTab', 'Close Tab')] },
      edit('Shift+Mod+Z'),
      view,
      window,
      ...help(...links),
    ]
  }
  return [
    { label: 'File', items: [settings, separator, ...roles('quit')] },
    edit('Mod+Y'),
    view,
    window,
    ...help(...links, ...(links.length > 0 ? [separator] : []), updates),
  ]
}

export function setupApplicationMenu(): void {
  const open = (url: string) => () => {
    shell.openExternal(url).catch((error: unknown) => log.warn('Failed to open the address:', error))
  }
  shell.setMenu(applicationMenu(process.platform), {
    about: () => {
      const text = 'Runs many coding agents side by side.'
      shell.showMessage({ title: PRODUCT_NAME, text }).catch(() => {
        // The window was closed while it showed the message.
      })
    },
    settings: () => events.emit(menuOpenSettingsChannel),
    updates: () => events.emit(menuCheckForUpdatesChannel),
    undo: () => events.emit(menuUndoChannel),
    redo: () => events.emit(menuRedoChannel),
    closeTab: () => events.emit(menuCloseTabChannel),
    docs: open(TOLVAN_DOCS_URL),
    changelog: open(TOLVAN_RELEASES_URL),
  })
}
