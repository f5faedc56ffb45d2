import { addTyped } from './typed-key.ts'

/** What a person has pressed for something that is not there yet. */
export class EarlyKeys {
  #text = ''
  /** The shortcut that they pressed after the text, and what they pressed after that. */
  #next: { run: () => void; keys: EarlyKeys } | undefined

  get isEmpty(): boolean {
    return this.#text === '' && this.#next === undefined
  }

  type(text: string): void {
    if (this.#next) this.#next.keys.type(text)
    else this.#text = addTyped(this.#text, text)
  }

  runShortcut(run: () => void): void {
    if (this.#next) this.#next.keys.runShortcut(run)
    else this.#next = { run, keys: new EarlyKeys() }
  }

  add(later: EarlyKeys): void {
    this.type(later.#text)
    if (!later.#next) return
    this.runShortcut(later.#next.run)
    this.add(later.#next.keys)
  }

  /**
   * Types the text and runs the shortcut after it. `goOn` gets what was pressed for where that leads, before anything there
   * can take the keyboard.
   */
  async release(type: (text: string) => unknown, goOn: (later: EarlyKeys) => unknown): Promise<void> {
    if (this.#text !== '') await type(this.#text)
    if (!this.#next) return
    this.#next.run()
    await goOn(this.#next.keys)
  }
}
