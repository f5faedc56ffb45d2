// The messages between the desktop layer and its part that runs in the page.
import { defineEvent } from './event-emitter.ts'
import type { ShortcutKey } from './shortcuts.ts'

export type MenuRole =
  | 'quit'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'toggleFullScreen'
  | 'minimise'
  | 'close'

export type MenuItem =
  | { type: 'separator' }
  /** Standard items that the desktop layer handles itself. */
  | { type: 'role'; role: MenuRole }
  /**
   * `accelerator` is written as "Mod+Shift+Z". "Mod" is the Command key on macOS and Control elsewhere. An item with a
   * `shortcut` of the window has none: the menu only shows the shortcut's keys, and the window runs it.
   */
  | { type: 'action'; id: string; label: string; accelerator?: string; shortcut?: ShortcutKey }

export interface Menu {
  label: string
  items: MenuItem[]
}

/** Questions that the main process asks and the page answers. */
export interface PageAsks {
  message: {
    data: { title: string; text: string; buttons: string[]; alone: boolean; isRisky?: boolean }
    answer: number
  }
  folder: { data: { title: string; message?: string; start: string }; answer: string | null }
  notify: { data: { title: string; body: string; silent: boolean }; answer: 'clicked' | 'closed' | 'unsupported' }
  readClipboard: { data: null; answer: string }
  writeClipboard: { data: string; answer: null }
}

export type PageAsk = { [N in keyof PageAsks]: { id: number; name: N; data: PageAsks[N]['data'] } }[keyof PageAsks]

export const shellAskChannel = defineEvent<PageAsk>('shell:ask')
export const shellMenuChannel = defineEvent<Menu[]>('shell:menu')

/** The subfolders of a folder, for the folder chooser that the page draws where the system has none. */
export interface FolderListing {
  path: string
  parent: string | null
  /** Windows' other drives, listed in the top folder of each drive. */
  drives: string[]
  folders: string[]
}

/**
 * Requests from the desktop layer's part in the page. They are answered even before the other handlers are registered.
 */
export interface ShellRequests {
  /** Called when the page can answer questions. Returns the menu. */
  'shell.ready': () => Menu[]
  'shell.answer': (id: number, answer: unknown) => void
  'shell.refuse': (id: number, message: string) => void
  'shell.menuItem': (id: string) => void
  'shell.role': (role: MenuRole) => void
  'shell.resized': (width: number, height: number) => void
  'shell.focusChanged': () => void
  /** When this is answered, everything that the page sent before has arrived. */
  'shell.left': () => void
  'shell.openExternal': (url: string) => void
  'shell.listFolders': (path: string) => FolderListing
  /** Returns the new folder's path. */
  'shell.makeFolder': (path: string, name: string) => string
  /** Ends the script of an embedded page that hangs. */
  'shell.stopScript': (url: string) => void
  'shell.pathOfFile': (id: number) => string
}
