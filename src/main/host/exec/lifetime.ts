/** The life of a context: its end cancels all that still runs. */
export class Lifetime {
  readonly #controller = new AbortController()

  /** Cancelled by the end of the context, and by the caller. */
  signal(caller?: AbortSignal): AbortSignal {
    return caller ? AbortSignal.any([this.#controller.signal, caller]) : this.#controller.signal
  }

  end(): void {
    this.#controller.abort(new DOMException('Aborted', 'AbortError'))
  }
}
