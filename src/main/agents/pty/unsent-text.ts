/* oxlint-disable no-control-regex -- terminals speak in these */

const PASTE = /\x1b\[200~([\s\S]*?)\x1b\[201~/g
/** Keys without text, and what a terminal sends by itself: answers, mouse events and changes of focus. */
const NO_TEXT = /\x1b(?:\[M[\s\S]{3}|\[[<=>?]?[\d;:]*[ -/]*[@-~]|O.|[P\]_^X][\s\S]*?(?:\x07|\x1b\\)|[\s\S])/g

const ENTER = '\r'
const CTRL_C = '\x03'
const CTRL_U = '\x15'
const BACKSPACES = ['\x7f', '\b']

/**
 * The text that a person typed or pasted, without the rest of a terminal's input. Line breaks in a paste do not send
 * it.
 */
export function typedText(sent: string): string {
  return sent.replaceAll(PASTE, (_, pasted: string) => 'x'.repeat(pasted.length)).replaceAll(NO_TEXT, '')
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
