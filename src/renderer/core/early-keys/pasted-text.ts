import { withoutHiddenLetters } from '#shared/hidden-letters.ts'

/** All control characters except tab and line feed. */
// oxlint-disable-next-line no-control-regex -- that is what has to go
const CONTROL_CHARACTERS = /[\u0000-\u0008\u000B-\u001F\u007F-\u009F]/g

/**
 * Removes control characters from a text before it is typed into a terminal, since they could clear the program's input,
 * end the paste early, or run a command. Letters that nobody can see could tell an agent something else.
 */
export function cleanText(text: string): string {
  return withoutHiddenLetters(text.replaceAll(/\r\n?/g, '\n').replaceAll(CONTROL_CHARACTERS, ''))
}

/** Returns what a paste adds to a terminal. */
export function readPastedText({ clipboardData }: Pick<ClipboardEvent, 'clipboardData'>): string {
  return cleanText(clipboardData?.getData('text/plain') ?? '')
}
