import { getProvider } from '#shared/agent-catalog/index.ts'

/** An agent that has not drawn its prompt by then does not look as we know it, and takes keys all the same. */
const STARTS_MS = 60_000

/** Knows whether a starting agent loses what is typed, as some do until they have drawn their prompt. */
export class StartWatch {
  #signs: string[]
  readonly #endsAt = performance.now() + STARTS_MS

  /** `isJoined` is true for an agent that has been running before in tmux. */
  constructor(providerId: string, isJoined: boolean) {
    this.#signs = isJoined ? [] : (getProvider(providerId)?.promptSigns ?? [])
  }

  add(output: string): void {
    if (this.#signs.some(sign => output.includes(sign))) this.#signs = []
  }

  get losesKeys(): boolean {
    return this.#signs.length > 0 && performance.now() < this.#endsAt
  }
}
