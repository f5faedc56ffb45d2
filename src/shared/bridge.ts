/**
 * The global `tolvan`: everything that the window's page can use of the desktop layer. It transfers only plain data.
 */
export interface Bridge {
  /** Calls the handler of a channel and returns its result, or rejects with the handler's error message. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  eventSend(channel: string, data?: unknown): void
  /**
   * If the callback returns a promise, the sender slows down this channel, and no other, until the promise settles. A
   * few more messages can arrive before that.
   */
  eventOn(channel: string, callback: (data: unknown) => unknown): () => void
  /** Returns the local path of a file that was dropped or chosen in the page, or an empty text when it has none. */
  getPathForFile(file: File): Promise<string>
}
