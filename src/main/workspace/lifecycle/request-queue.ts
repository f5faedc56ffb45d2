/**
 * Runs requests to set things up or to tear them down in the order of the calls. A request of the same kind as the one
 * before it shares its result.
 */
export class RequestQueue {
  readonly #latest = new Map<string, { kind: string | symbol; answer: Promise<unknown> }>()

  /** Requests of one kind for the same thing must have the same type of result. */
  run<T>(id: string, kind: string | symbol, work: () => Promise<T>): Promise<T> {
    const latest = this.#latest.get(id)
    if (latest?.kind === kind) return latest.answer as Promise<T>
    const answer = Promise.resolve(latest?.answer)
      .catch(() => undefined)
      .then(work)
      .finally(() => {
        if (this.#latest.get(id)?.answer === answer) this.#latest.delete(id)
      })
    this.#latest.set(id, { kind, answer })
    return answer
  }
}
