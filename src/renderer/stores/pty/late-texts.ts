const ENTER = '\r'
/** Ctrl+C and Escape. */
const STOPS = ['\u0003', '\u001B']
/** Agents still look at a pasted path for a moment, and would take Enter for a part of it. */
const PASTE_MS = 300

interface Input {
  paste: (text: string) => void
  send: (text: string) => void
}

/**
 * Texts that take a while to get, such as the path of a picture that is being uploaded. They are pasted in the order in
 * which the person has added them. The person types on meanwhile, but Enter is for the whole message. So it waits for
 * them, and so does what is typed after it.
 */
export class LateTexts {
  /** Resolves when all of them have been pasted, or have failed. */
  #last: Promise<void> | undefined
  #held: string[] = []
  readonly #input: Input

  constructor(input: Input) {
    this.#input = input
  }

  /** Rejects if `text` does. An Enter that has waited is sent only if `mayEnter` then returns true. */
  add(text: Promise<string>, mayEnter: () => boolean): Promise<void> {
    const pasted = Promise.allSettled([text, this.#last])
      .then(() => text)
      .then(found => this.#paste(found))
    const finish = async () => {
      const pause = () => new Promise(resolve => setTimeout(resolve, PASTE_MS))
      const isWhole = await pasted.then(pause).then(mayEnter, () => false)
      if (this.#last === done) this.#last = undefined
      if (!this.#last || !isWhole) this.#release(isWhole)
    }
    const done = finish()
    this.#last = done
    return pasted
  }

  /** Call this with all that the person types. Returns whether it is sent later. */
  holds(text: string): boolean {
    if (!this.#last) return false
    // The person does not want to send the message any more.
    if (STOPS.includes(text)) this.#release(false)
    if (text !== ENTER && this.#held.length === 0) return false
    // Somebody who sees nothing happen presses Enter again.
    if (text !== ENTER || this.#held.at(-1) !== ENTER) this.#held.push(text)
    return true
  }

  #paste(text: string): void {
    const held = this.#held
    // The text comes back as input, and must not wait too.
    this.#held = []
    if (text !== '') this.#input.paste(text)
    this.#held = held
  }

  #release(withEnter: boolean): void {
    const held = this.#held
    this.#held = []
    for (const text of held) if (withEnter || text !== ENTER) this.#input.send(text)
  }
}
