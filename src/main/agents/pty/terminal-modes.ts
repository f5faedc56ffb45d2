/** Switched on in every new terminal: line wrap and the cursor. */
const ON_AT_FIRST = new Set([7, 25])
/** `ESC =` and `ESC >` under the number that they have among the modes. */
const KEYPAD = 66
/** Modes that a program switches on and off, a soft reset and a full one. */
// oxlint-disable-next-line no-control-regex
const CHANGES = /\x1b(?:\[\?([\d;]+)([hl])|([=>])|\[(!)p|(c))/g
/** The modes that a soft reset resets: cursor keys, origin, cursor and keypad. */
const SOFT = [1, 6, 25, KEYPAD]
/** The alternate screen, on which full-screen programs draw. */
const ALTERNATE = [47, 1047, 1049]
/** The terminal delays its drawing. A program sets this for a single frame only, so it is never restored. */
const SYNCHRONIZED = 2026

/** Only the sequences that change modes, in the order of the text. */
export function modeChangesIn(text: string): string {
  return text.match(CHANGES)?.join('') ?? ''
}

/**
 * How a program has set up its terminal: bracketed paste, the mouse, the alternate screen and so on. Programs set these
 * only once, so a terminal that gets only their latest output has to be told.
 */
export class TerminalModes {
  /** The changed modes, the latest last: of the mouse's modes only the last one applies. */
  readonly #modes: Map<number, boolean>

  constructor(modes?: TerminalModes) {
    this.#modes = new Map(modes ? modes.#modes : [])
  }

  read(text: string): this {
    for (const [, numbers, letter, keypad, soft, full] of text.matchAll(CHANGES)) {
      if (numbers !== undefined) for (const number of numbers.split(';')) this.#set(Number(number), letter === 'h')
      else if (keypad !== undefined) this.#set(KEYPAD, keypad === '=')
      else if (soft !== undefined) for (const mode of SOFT) this.#modes.delete(mode)
      else if (full !== undefined) this.#modes.clear()
    }
    return this
  }

  /** Returns the sequences that change a terminal's modes from `before` to these. */
  since(before = new TerminalModes()): string {
    const touched = new Set([...before.#modes.keys(), ...this.#modes.keys()])
    return [...touched]
      .filter(mode => mode !== SYNCHRONIZED && this.#isOn(mode) !== before.#isOn(mode))
      .map(mode => `\x1b[?${mode}${this.#isOn(mode) ? 'h' : 'l'}`)
      .join('')
  }

  get isFullScreen(): boolean {
    return ALTERNATE.some(mode => this.#isOn(mode))
  }

  #isOn(mode: number): boolean {
    return this.#modes.get(mode) ?? ON_AT_FIRST.has(mode)
  }

  #set(mode: number, isOn: boolean): void {
    this.#modes.delete(mode)
    this.#modes.set(mode, isOn)
  }
}
