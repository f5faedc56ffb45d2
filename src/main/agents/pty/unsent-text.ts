/* oxlint-disable no-control-regex -- terminals speak in these */

const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'
/** Keys without text, and what a terminal sends by itself: answers, mouse events and changes of focus. */
const NO_TEXT = /\x1b(?:\[M[\s\S]{3}|\[[<=>?]?[\d;:]*[ -/]*[@-~]|O.|[P\]_^X][^\x07\x1b]*(?:\x07|\x1b\\)|[\s\S])/g

export const ENTER = '\r'
export const CTRL_C = '\x03'
const CTRL_U = '\x15'
const BACKSPACES = ['\x7f', '\b']

/**
 * The text that a person typed or pasted, without the rest of a terminal's input. Line breaks in a paste do not send
 * it.
 */
export function typedText(sent: string): string {
  const [typed, ...pastes] = sent.split(PASTE_START)
  return [typed, ...pastes.map(maskPaste)].join('').replaceAll(NO_TEXT, '')
}

/** Replaces the pasted part, with which `text` begins, by as many "x". */
function maskPaste(text: string): string {
  const end = text.indexOf(PASTE_END)
  return end === -1 ? text : 'x'.repeat(end) + text.slice(end + PASTE_END.length)
}

/** Estimates how many typed characters stand in the program's input line, not sent yet, after `text` was typed. */
export function countUnsent(before: number, text: string): number {
  let count = before
  for (const key of text) {
    if (key === ENTER || key === CTRL_C || key === CTRL_U) count = 0
    else if (BACKSPACES.includes(key)) count = Math.max(0, count - 1)
    else if (key >= ' ') count++
  }
  return count
}
