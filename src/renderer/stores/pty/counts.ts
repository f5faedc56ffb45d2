import type { Terminal } from '@xterm/xterm'

/** A program may repeat a character over the end of a line. */
const MAX_REPEATS = 1000

/**
 * Overlooks numbers that nobody means, such as a thousand new lines on a screen of thirty. The emulator does each step of
 * them, two thousand million if need be, and any file that a program prints may hold one.
 */
export function refuseEndlessCounts(terminal: Terminal): void {
  const refuse = (finals: string, getMax: () => number) => {
    for (const final of finals) terminal.parser.registerCsiHandler({ final }, ([count]) => Number(count) > getMax())
  }
  refuse('LMST', () => terminal.rows)
  refuse('IZ', () => terminal.cols)
  refuse('b', () => MAX_REPEATS)
}
