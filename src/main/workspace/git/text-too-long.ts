/** Thrown for a text that is longer than the caller accepts. */
export class TextTooLongError extends Error {
  override readonly name = 'TextTooLongError'
  /** In bytes. */
  readonly size: number

  constructor(size: number) {
    super(`The text is too long: ${size} bytes`)
    this.size = size
  }
}
