/** Shift+Tab, with which Claude Code allows all further edits. */
const SHIFT_TAB = '\u001B[Z'

/**
 * Whether a key answers an agent's question at once. These are Enter and the number or letter of an option. Arrow keys
 * only choose among the options.
 */
export function isAnswer(input: string): boolean {
  return input === SHIFT_TAB || /^[\r\dynap]$/i.test(input)
}
