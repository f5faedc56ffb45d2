import { modeChangesIn, TerminalModes } from './terminal-modes.ts'

/** The latest output that is kept for views that come later, in UTF-16 units. */
export const REPLAY_CAP = 64 * 1024
/** A line that was cut is left out if its rest is no longer than this. */
const LINE = 256
/** Colours, cursor moves, titles and the like. */
// oxlint-disable-next-line no-control-regex
const SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]P_^X][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]*[0-OQ-WYZ\\`-~])/y

/** The cursor is in the first column behind such a text. */
// oxlint-disable-next-line no-control-regex
const LINE_START = /[\r\n](?:\x1b\[[0-?]*[ -/]*[@-~])*$/

/** The end of a program's output, as a terminal needs it that has seen nothing before. Cheap to add to, however small the pieces. */
export class Replay {
  #older = ''
  #newer = ''
  /** As they were when `#older` began. */
  readonly #modes = new TerminalModes()

  append(text: string): void {
    this.#newer += text
    if (this.#newer.length < REPLAY_CAP) return
    const all = this.#older + this.#newer
    const start = findStart(all, all.length - REPLAY_CAP)
    this.#modes.read(all.slice(0, start))
    this.#older = all.slice(start)
    this.#newer = ''
  }

  /** Without the last `omit` units, which the terminal gets later. */
  text(omit = 0): string {
    const { text, modes } = this.#latest()
    return omit < text.length ? modes.since() + text.slice(0, text.length - omit) : ''
  }

  /**
   * `kept` and the `missed` units that came after it. Where those are not all there any more, a notice stands between
   * whole lines, and the terminal, which `kept` leaves set up as `before`, is told what it has missed.
   */
  continue(kept: string, before: TerminalModes, missed: number): string {
    const { text, modes } = this.#latest()
    if (missed <= text.length) return kept + text.slice(text.length - missed)
    return withoutCutLine(kept) + GAP + modes.since(before) + text
  }

  /**
   * What a program that was cut off owes its terminal, so that the next one begins on a line of its own, and not in a
   * full screen or with a mouse that types.
   */
  ending(): string {
    const { text } = this.#latest()
    const isAmidLine = text !== '' && !LINE_START.test(text)
    return new TerminalModes().since(this.modes) + (isAmidLine ? '\x1b[0m\r\n' : '')
  }

  /** As they are now. */
  get modes(): TerminalModes {
    return new TerminalModes(this.#modes).read(this.#older + this.#newer)
  }

  #latest(): { text: string; modes: TerminalModes } {
    const all = this.#older + this.#newer
    const start = findStart(all, all.length - REPLAY_CAP)
    return { text: all.slice(start), modes: new TerminalModes(this.#modes).read(all.slice(0, start)) }
  }
}

/** Ends a sequence that was cut, and begins a line of its own. */
const GAP = '\x18\x1b[0m\r\n\x1b[7m Some output is missing here: the window stood still for too long. \x1b[0m\r\n'

/** The program may have been stopped amid a line. How that sets up the terminal still counts. */
function withoutCutLine(text: string): string {
  const end = text.lastIndexOf('\n') + 1
  return text.length - end > LINE ? text : text.slice(0, end) + modeChangesIn(text.slice(end))
}

/** Where the text can begin so that nothing is cut: behind a line's end if one is near, and never amid a sequence. */
function findStart(text: string, from: number): number {
  if (from <= 0) return 0
  const lineEnd = text.slice(from - 1, from + LINE).indexOf('\n')
  if (lineEnd >= 0) return from + lineEnd
  SEQUENCE.lastIndex = Math.max(0, text.lastIndexOf('\x1b', from - 1))
  const start = SEQUENCE.test(text) && SEQUENCE.lastIndex > from ? SEQUENCE.lastIndex : from
  const isAmidCharacter = (text.charCodeAt(start) & 0xfc00) === 0xdc00
  return isAmidCharacter ? start + 1 : start
}
