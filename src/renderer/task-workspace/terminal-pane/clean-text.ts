/** All but the tab and the end of a line. */
// oxlint-disable-next-line no-control-regex -- that is what has to go
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000B-\u001F\u007F-\u009F]/g

/**
 * Text that comes from elsewhere, fit to be typed to a program: a control character in it could empty the program's
 * input, end a paste before its end, or send a line of its own.
 */
export function cleanText(text: string): string {
  return text.replaceAll(/\r\n?/g, '\n').replaceAll(CONTROL_CHARACTERS, '')
}
