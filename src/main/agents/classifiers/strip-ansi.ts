/** Colours and cursor movements. */
// oxlint-disable-next-line no-control-regex
const CONTROL_SEQUENCE = /\x1b\[[\d;]*[A-Za-z]/g
/** Titles and links. They end with BEL or ESC "\". */
// oxlint-disable-next-line no-control-regex
const SYSTEM_COMMAND = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g

/** The readable part of a terminal's output. Rarer sequences stay in the text. */
export function stripAnsi(text: string): string {
  return text.replace(CONTROL_SEQUENCE, '').replaceAll('\r', '').replace(SYSTEM_COMMAND, '')
}
