/** Accents and the like, which take no place of their own. */
const TOO_MANY_MARKS = /([\p{M}\p{Cf}]{16})[\p{M}\p{Cf}]+/gu
/** Finds every text with too many marks, and few others. Most text of terminals can be passed on after this quick look. */
const MAY_HAVE_TOO_MANY = /[\u00AD\u02FF-\u200F\u2028-\u206F\u20CF-\u20FF\u2C00-\uFFFF]{17}/

/**
 * Leaves out what no letter has. All marks of a letter are drawn as one with it, and the time for that grows with the square
 * of their number: a text of 100 KB that holds nothing else would take the window many minutes.
 */
export function withoutExcessMarks(text: string): string {
  return MAY_HAVE_TOO_MANY.test(text) ? text.replace(TOO_MANY_MARKS, '$1') : text
}
