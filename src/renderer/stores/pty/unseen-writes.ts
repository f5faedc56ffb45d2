import type { Terminal } from '@xterm/xterm'

interface Write {
  terminal: Terminal
  text: string
  onTaken: () => void
}

/** Read in one or two milliseconds, also where each line makes the emulator drop an older one. */
const PIECE_LENGTH = 4096
const FRAME_MS = 16

let waiting: Write[] = []
let isWriting = false

/**
 * Brings text to a terminal that no pane shows. There can be many of them, so they take it in turns, a piece at a time:
 * keys, frames and the terminal on screen never wait for more than one.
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
  if (next) {
    const { terminal, text, onTaken } = next
    const rest = text.slice(PIECE_LENGTH)
    terminal.write(text.slice(0, PIECE_LENGTH), rest === '' ? onTaken : undefined)
    if (rest !== '') waiting.unshift({ terminal, text: rest, onTaken })
  }
  isWriting = waiting.length > 0
  if (isWriting) writeSoon()
}

/** When the page has nothing else to do, but within a frame: one that is busy all the time must not stop other programs. */
function writeSoon(): void {
  let isDone = false
  const write = () => {
    if (isDone) return
    isDone = true
    clearTimeout(timer)
    writeNext()
  }
  const timer = setTimeout(write, FRAME_MS)
  void scheduler.postTask(write, { priority: 'background' })
}
