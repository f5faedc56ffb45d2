import { AnsiDecoder, type LineEdit } from './ansi-decoder.ts'

/**
 * Reconstructs the line that the person types into a program. Only the program knows the edited line, so it must be
 * derived from the keys.
 */
export class SubmittedInputBuffer {
  readonly #decoder = new AnsiDecoder()
  #line = ''
  #cursor = 0

  /** Whether the line that is being typed is empty. */
  get isEmpty(): boolean {
    return this.#line === ''
  }

  /** Returns the lines that this input has submitted, trimmed. */
  feed(data: string): string[] {
    return this.#decoder.feed(data).flatMap(edit => this.#apply(edit) ?? [])
  }

  #apply(edit: LineEdit): string | undefined {
    const before = this.#line.slice(0, this.#cursor)
    const after = this.#line.slice(this.#cursor)
    switch (edit.type) {
      case 'insert':
        this.#set(before + edit.text, after)
        break
      case 'submit':
        this.#set('', '')
        return (before + after).trim() || undefined
      case 'backspace':
        this.#set(before.slice(0, -1), after)
        break
      case 'delete':
        this.#set(before, after.slice(1))
        break
      case 'kill-line':
        this.#set('', '')
        break
      case 'move-home':
        this.#cursor = 0
        break
      case 'move-end':
        this.#cursor = this.#line.length
        break
      case 'move-left':
        this.#cursor = Math.max(0, this.#cursor - edit.count)
        break
      case 'move-right':
        this.#cursor = Math.min(this.#line.length, this.#cursor + edit.count)
        break
      default:
        edit satisfies never
    }
    return undefined
  }

  #set(before: string, after: string): void {
    this.#line = before + after
    this.#cursor = before.length
  }
}
