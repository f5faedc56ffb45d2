/* oxlint-disable no-control-regex -- terminals speak in these */
import { MAX_ANSWERS, type TerminalColours } from '#shared/terminals.ts'

/** A question for the terminal's name, state, modes, colours or cursor position. */
const QUESTION = /\x1b(?:\[(?<name>>?)0?c|\[(?<state>5)n|\[(?<mode>\??\d+)\$p|\](?<colour>1[0-2]|4;\d+);\?|\[\??6n)/g
/** Longer than any question, which may come in pieces. */
const QUESTION_LENGTH = 32
/** What is not visible: control sequences, also one whose end has not come yet, and control characters. */
const UNPRINTED = /\x1b(?:\[[0-?]*[ -/]*[@-~]?|[\]P_^X][^\x07\x1b]*|[ -/]*[0-Z\\^-~]?)|[\x00-\x1f\x7f]/g

/**
 * Answers a program's questions to its terminal while the window does not follow it, as the window's terminals would.
 * Agents ask when they start. They wait only for a moment, and take later answers for keys.
 */
export class UnseenQuestions {
  /** The last control sequence, if it may be the beginning of a question. */
  #begun = ''
  /** Questions that nobody has answered, and after which nothing was printed. */
  #open: string[] = []

  /** Returns the answers to the questions in a piece of output. `colours` is undefined until the window tells them. */
  answer(output: string, colours: TerminalColours | undefined): string {
    const text = this.#begun + output
    const lastSequence = text.lastIndexOf('\x1b')
    const answers: string[] = []
    let end = 0
    this.#begun = ''
    if (lastSequence !== -1) {
      if (text.length - lastSequence < QUESTION_LENGTH) this.#begun = text.slice(lastSequence)
      for (const { 0: question, index, groups } of text.matchAll(QUESTION)) {
        if (index === lastSequence) this.#begun = ''
        const answer = answerTo(groups!, colours)
        if (answer === undefined) {
          this.#notePrinted(text.slice(end, index))
          end = index + question.length
          if (this.#open.length < MAX_ANSWERS) this.#open.push(question)
        } else if (answers.length < MAX_ANSWERS) {
          answers.push(answer)
        }
      }
    }
    this.#notePrinted(text.slice(end))
    return answers.join('')
  }

  /**
   * Returns the questions for which the program may still wait. Only a terminal with the program's output can answer
   * them, since they ask where the cursor is.
   */
  takeOpen(): string {
    const open = this.#open.join('')
    this.#open = []
    this.#begun = ''
    return open
  }

  /** A program that goes on printing does not wait for an answer any more. */
  #notePrinted(text: string): void {
    if (this.#open.length > 0 && text.replaceAll(UNPRINTED, '') !== '') this.#open = []
  }
}

/** Returns undefined if only the window can answer. */
function answerTo(
  { name, state, mode, colour }: Partial<Record<string, string>>,
  colours: TerminalColours | undefined,
): string | undefined {
  if (name !== undefined) return name === '' ? '\x1b[?1;2c' : '\x1b[>0;276;0c'
  if (state !== undefined) return '\x1b[0n'
  // Unknown, as in the window.
  if (mode !== undefined) return `\x1b[${mode};0$y`
  if (colour === undefined || !colours) return undefined
  const { foreground, background, cursor, palette } = colours
  const value = { 10: foreground, 11: background, 12: cursor }[colour] ?? palette[Number(colour.slice(2))]
  const parts = value && /^#(..)(..)(..)$/.exec(value)
  return parts
    ? `\x1b]${colour};rgb:${parts
        .slice(1)
        .map(part => part + part)
        .join('/')}\x1b\\`
    : ''
}
