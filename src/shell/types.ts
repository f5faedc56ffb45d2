import type { Menu } from '#shared/shell.ts'

export interface ShellOptions {
  /** The browser's profile is a folder in here. */
  userData: string
  /** The folder with the window's built files. */
  rendererRoot: string
  headless: boolean
  /** Opens a browser port through which tests drive the window, and records the events that the page receives. */
  drivable: boolean
}

export interface ShellEvents {
  focus: () => void
  blur: () => void
  closed: () => void
}

/** The main process's side of the bridge to the page. */
export interface ShellBridge {
  handle(channel: string, handler: (...args: unknown[]) => unknown): void
  /** Call this when all handlers are registered. Requests that arrived before are answered now. */
  open(): void
  on(channel: string, listener: (data: unknown) => void): () => void
  /** Events are dropped while there is no page. Events of one topic arrive in order, however slow the page is. */
  send(eventName: string, data: unknown, topic?: string): void
  /** Characters of a topic that are queued because the page is slow. */
  backlog(topic: string): number
  whenDrained(topic: string, callback: () => void): void
  /** Calls back whenever the page has gone, also when a reload replaces it. */
  onPageGone(callback: () => void): void
}

export interface Message {
  title: string
  text: string
  /** The first one is the main answer. */
  buttons?: string[]
  /** The last button has the focus instead of the first, so that Enter does no harm. */
  isRisky?: boolean
}

/** The desktop as the program sees it: one window with a page, and the services around it. */
export interface Shell {
  readonly bridge: ShellBridge
  /** Starts the browser before the window is needed. A failure is reported by `openWindow`. */
  startBrowser(options: ShellOptions): Promise<void>
  /** Serves the page and opens the window; later calls open it again after it was closed. */
  openWindow(options: ShellOptions): Promise<void>
  readonly hasWindow: boolean
  /** Restores the window if it is minimised and brings it to the front. */
  focusWindow(): Promise<void>
  isFocused(): Promise<boolean>
  on<E extends keyof ShellEvents>(event: E, listener: ShellEvents[E]): void
  /** `actions` maps the ids of the menu's own items to their functions. */
  setMenu(menu: Menu[], actions: Record<string, () => void>): void
  onQuit(quit: () => void): void
  /** Undo, redo or paste in the field of the page that has the focus. */
  edit(command: 'undo' | 'redo' | 'paste'): Promise<void>
  /**
   * Returns the index of the chosen button, and rejects when the window closes first. `alone` hides the page behind the
   * message.
   */
  showMessage(message: Message, options?: { alone?: boolean }): Promise<number>
  /** Returns null when the person cancels. */
  pickFolder(texts: { title: string; message?: string }, start?: string): Promise<string | null>
  notify(notification: { title: string; body: string; silent?: boolean }): Promise<'clicked' | 'closed' | 'unsupported'>
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  /** Opens a web or mail address in the person's own browser or mail program. */
  openExternal(url: string): Promise<void>
  /** Opens a web address in a window of the browser that shows ours, for machines on which `openExternal` fails. */
  openBrowserWindow(url: string): Promise<void>
  /** Opens an address of any scheme. Use it only for addresses that this program has built itself. */
  openProgramUrl(url: string): Promise<void>
  /** Closes the window, its browser and its server. */
  close(): Promise<void>
}
