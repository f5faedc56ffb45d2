import type { Terminal } from '@xterm/xterm'

interface Write {
  terminal: Terminal
  text: string
  onTaken: () => void
}

/** Takes one or two milliseconds to process, even when each line removes an older one. */
const PIECE_LENGTH = 4096
const FRAME_MS = 16

let waiting: Write[] = []
let isWriting = false

/**
 * Writes text to a hidden terminal. There can be many of them, so they take turns and process one piece at a time.
 * Keys, frames and the visible terminal never wait for more than one piece.
 */
export function writeUnseen(write: Write): void {
  waiting.push(write)
  if (!isWriting) writeNext()
}

/** Writes all waiting text of a terminal at once, because it is about to be shown or disposed. */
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

/** Runs when the page is idle, but after one frame at the latest, so that a busy page does not block programs. */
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
