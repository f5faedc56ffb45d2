const RETRY_MS = 1000

/**
 * Sends values that must arrive in the main process, such as typed text. If the connection is lost, they are sent again,
 * unless there is a newer value for the same key.
 */
export class LatestRequests {
  readonly #unanswered = new Map<string, () => Promise<unknown>>()

  send(key: string, request: () => Promise<unknown>): void {
    this.#unanswered.set(key, request)
    request().then(
      () => this.#unanswered.get(key) === request && this.#unanswered.delete(key),
      () => setTimeout(() => this.#unanswered.get(key) === request && this.send(key, request), RETRY_MS),
    )
  }
}
