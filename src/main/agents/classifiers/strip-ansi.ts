/**
 * Colours, movements of the cursor, and modes, which some agents set and reset all the time. tmux chooses the character
 * set anew whenever it ends a colour.
 */
// oxlint-disable-next-line no-control-regex
const CONTROL_SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*[@-~]|[()][0-9A-Z]|[=>78])/g
/** Titles and links. They end with BEL or ESC "\". */
// oxlint-disable-next-line no-control-regex
const SYSTEM_COMMAND = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g
/** Many agents move the cursor on instead of printing blanks. */
// oxlint-disable-next-line no-control-regex
const TO_COLUMN = /\x1b\[\d*[CG]/g
/** And to another line instead of breaking this one. */
// oxlint-disable-next-line no-control-regex
const TO_LINE = /\x1b\[[\d;]*[ABHd]/g
const BLANK = new RegExp(`^(?:\\s|${CONTROL_SEQUENCE.source}|${SYSTEM_COMMAND.source})*$`)

/** The readable part of a terminal's output. Rarer sequences stay in the text. */
export function stripAnsi(text: string): string {
  return text
    .replace(TO_COLUMN, ' ')
    .replace(TO_LINE, '\n')
    .replace(CONTROL_SEQUENCE, '')
    .replaceAll('\r', '')
    .replace(SYSTEM_COMMAND, '')
}

/** Whether anything is left to read of an output. Stops at the first sign of it, as all output comes through here. */
export function isSubstantiveOutput(text: string): boolean {
  return !BLANK.test(text)
}
