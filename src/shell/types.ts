import type { Menu } from '#shared/shell.ts'

export interface ShellOptions {
  /** The browser keeps its own folder in here. */
  userData: string
  /** The window's built files. */
  rendererRoot: string
  headless: boolean
  /** Lets a test drive the window through a port of the browser, and keeps the events that the page got. */
  drivable: boolean
}

export interface ShellEvents {
  focus: () => void
  blur: () => void
  closed: () => void
}

/** Main process's end of the bridge to the page. */
export interface ShellBridge {
  handle(channel: string, handler: (...args: unknown[]) => unknown): void
  /** All handlers are there; requests that came before are answered now. */
  open(): void
  on(channel: string, listener: (data: unknown) => void): () => void
  /** Dropped while there is no page. Messages of one topic arrive in order, however slow the page is. */
  send(eventName: string, data: unknown, topic?: string): void
  /** Characters of a topic that the page is behind with. */
  backlog(topic: string): number
  whenDrained(topic: string, callback: () => void): void
  /** Calls whenever the page has gone, also when a reload puts another one in its place. */
  onPageGone(callback: () => void): void
}

export interface Message {
  title: string
  text: string
  /** The first one is the main answer. */
  buttons?: string[]
}

/** The desktop as the program sees it: one window with a page, and what surrounds it. */
export interface Shell {
  readonly bridge: ShellBridge
  /** Lets the browser start ahead of the window. A failure is told when the window opens. */
  startBrowser(options: ShellOptions): Promise<void>
  /** Serves the page and opens the window; later calls open it again after it was closed. */
  openWindow(options: ShellOptions): Promise<void>
  readonly hasWindow: boolean
  /** Restores the window if it is minimised and brings it to the front. */
  focusWindow(): Promise<void>
  isFocused(): Promise<boolean>
  on<E extends keyof ShellEvents>(event: E, listener: ShellEvents[E]): void
  /** `actions` holds what the menu's own items do, by their ids. */
  setMenu(menu: Menu[], actions: Record<string, () => void>): void
  onQuit(quit: () => void): void
  /** Undo, redo or paste in the field of the page that has the focus. */
  edit(command: 'undo' | 'redo' | 'paste'): Promise<void>
  /**
   * Returns the index of the chosen button, and fails when the window closes before. `alone` shows nothing but the
   * message, whatever the page is doing.
   */
  showMessage(message: Message, options?: { alone?: boolean }): Promise<number>
  /** Returns null when the person cancels. */
  pickFolder(texts: { title: string; message?: string }, start?: string): Promise<string | null>
  notify(notification: { title: string; body: string; silent?: boolean }): Promise<'clicked' | 'closed' | 'unsupported'>
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  /** Opens a web or mail address in the person's own program for it. */
  openExternal(url: string): Promise<void>
  /** Opens an address of any scheme, for those that this program has put together itself. */
  openProgramUrl(url: string): Promise<void>
  /** Ends the window, its browser and its server. */
  close(): Promise<void>
}
