import type { Terminal } from '@xterm/xterm'

interface Write {
  terminal: Terminal
  text: string
  onTaken: () => void
}

/** Read in one or two milliseconds, also where each line makes the emulator drop an older one. */
const PIECE_LENGTH = 4096

let waiting: Write[] = []
let isWriting = false

/**
 * Brings text to a terminal that no pane shows. There can be many of them, so they take it in turns, a piece at a time,
 * and only when the page has nothing else to do: keys, frames and the terminal on screen come first.
 */
export function writeUnseen(write: Write): void {
  waiting.push(write)
  if (!isWriting) writeNext()
}

/** Gives a terminal all that still waits for it, since it is seen from now on, or ends. */
export function writeAtOnce(terminal: Terminal): void {
  const own = waiting.filter(write => write.terminal === terminal)
  waiting = waiting.filter(write => write.terminal !== terminal)
  for (const { text, onTaken } of own) terminal.write(text, onTaken)
}

function writeNext(): void {
  const next = waiting.shift()
  isWriting = next !== undefined
  if (!next) return
  const { terminal, text, onTaken } = next
  const rest = text.slice(PIECE_LENGTH)
  terminal.write(text.slice(0, PIECE_LENGTH), rest === '' ? onTaken : undefined)
  if (rest !== '') waiting.unshift({ terminal, text: rest, onTaken })
  // The emulator reads it in a task of its own, which comes before this one.
  void scheduler.postTask(writeNext, { priority: 'background' })
}
