/* oxlint-disable no-control-regex -- terminals speak in these */

const PASTE = /\x1b\[200~([\s\S]*?)\x1b\[201~/g
/** Keys without text, and what a terminal says by itself: answers, the mouse, a change of focus. */
const NO_TEXT = /\x1b(?:\[M[\s\S]{3}|\[[<=>?]?[\d;:]*[ -/]*[@-~]|O.|[P\]_^X][\s\S]*?(?:\x07|\x1b\\)|[\s\S])/g

const ENTER = '\r'
const CTRL_C = '\x03'
const CTRL_U = '\x15'
const BACKSPACES = ['\x7f', '\b']

/** What a person has typed or pasted of all that a terminal sends. Line ends in a pasted text send nothing. */
export function typedText(sent: string): string {
  return sent.replaceAll(PASTE, (_, pasted: string) => 'x'.repeat(pasted.length)).replaceAll(NO_TEXT, '')
}

/** How many characters stand in a program's line, typed and not sent, after more was typed. About right is enough. */
export function countUnsent(before: number, text: string): number {
  let count = before
  for (const key of text) {
    if (key === ENTER || key === CTRL_C || key === CTRL_U) count = 0
    else if (BACKSPACES.includes(key)) count = Math.max(0, count - 1)
    else if (key >= ' ') count++
  }
  return count
}
