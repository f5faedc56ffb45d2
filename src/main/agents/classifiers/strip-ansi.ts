/** Colours, cursor movements, modes, and the choice of a character set, which tmux repeats after each colour. */
// oxlint-disable-next-line no-control-regex
const CONTROL_SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*[@-~]|[()][0-9A-Z]|[=>78])/g
/** Window titles, links, and questions about what the terminal can do. They end with BEL or ESC "\". */
// oxlint-disable-next-line no-control-regex
const SYSTEM_COMMAND = /\x1b[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)/g
/** Many agents move the cursor instead of printing spaces. */
// oxlint-disable-next-line no-control-regex
const TO_COLUMN = /\x1b\[\d*[CG]/g
/** Many agents move the cursor to another line instead of printing a line break. */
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

/**
 * Whether the output contains visible text. All output passes through here, so it stops at the first visible character.
 */
export function isSubstantiveOutput(text: string): boolean {
  return !BLANK.test(text)
}
