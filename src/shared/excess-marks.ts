/** Accents and the like, which take no place of their own. */
const TOO_MANY_MARKS = /([\p{M}\p{Cf}]{16})[\p{M}\p{Cf}]+/gu

/**
 * Leaves out what no letter has. All marks of a letter are drawn as one with it, and the time for that grows with the square
 * of their number: a text of 100 KB that holds nothing else would take the window many minutes.
 */
export function withoutExcessMarks(text: string): string {
  return text.replace(TOO_MANY_MARKS, '$1')
}
