/**
 * Requests to bring things up or to take them down, done in the order in which they came. A request like the one
 * before it shares that one's answer.
 */
export class RequestQueue {
  readonly #latest = new Map<string, { kind: string | symbol; answer: Promise<unknown> }>()

  /** Requests of one kind for one thing must have one type of answer. */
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
