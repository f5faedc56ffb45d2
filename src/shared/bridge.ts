/** All that the window's page gets of the platform, as the global `tolvan`. Only plain data crosses it. */
export interface Bridge {
  /** Asks the handler of a channel and returns its answer, or fails with the handler's message. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  eventSend(channel: string, data?: unknown): void
  /**
   * The next message of the channel is sent while earlier ones are still being handled, but not many:
   * a callback that returns a promise holds its own channel back until the data is taken, and no other.
   */
  eventOn(channel: string, callback: (data: unknown) => unknown): () => void
  /** The local path of a file that was dropped or chosen in the page; empty where there is none. */
  getPathForFile(file: File): Promise<string>
}
