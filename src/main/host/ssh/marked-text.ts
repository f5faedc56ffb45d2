/** What a command prints on one stream, without the marks that its shell prints before and after it. */
export class MarkedText {
  /** Until the command begins, this is the output of the login files. */
  text = ''
  hasBegun: boolean
  hasEnded = false
  readonly #mark: string
  readonly #endMark?: string
  /** The last characters, if the end mark may begin with them. */
  #held = ''

  /** Without a mark, all of the text is the command's. */
  constructor(mark = '', endMark?: string) {
    this.#mark = mark
    this.#endMark = endMark
    this.hasBegun = mark === ''
  }

  add(chunk: string): void {
    if (this.hasBegun) {
      this.text += this.#withoutEnd(chunk)
      return
    }
    this.text += chunk
    const start = this.text.indexOf(this.#mark)
    if (start === -1) return
    this.hasBegun = true
    this.text = this.#withoutEnd(this.text.slice(start + this.#mark.length))
  }

  #withoutEnd(chunk: string): string {
    if (this.#endMark === undefined || this.hasEnded) return chunk
    const text = this.#held + chunk
    const end = text.indexOf(this.#endMark)
    this.hasEnded = end !== -1
    if (this.hasEnded) return text.slice(0, end) + text.slice(end + this.#endMark.length)
    const last = text.lastIndexOf(this.#endMark.charAt(0))
    const isPart = last !== -1 && this.#endMark.startsWith(text.slice(last))
    this.#held = isPart ? text.slice(last) : ''
    return isPart ? text.slice(0, last) : text
  }
}
