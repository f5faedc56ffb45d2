import { stripAnsi } from '../classifiers/index.ts'
import type { IPtySession } from '../pty/index.ts'

/** An agent that prints nothing for this long has finished drawing its start screen. */
const QUIET_MS = 1000
/** An agent that shows the pasted text pauses no longer than this while it draws. */
const ECHO_MS = 300
/**
 * Some agents silently drop input that arrives before they are ready. This is much longer than a busy machine takes to
 * show the pasted text, since an agent that is only slow would get it twice.
 */
const DROPPED_MS = 10_000
const MAX_PASTES = 3
/** How much output is kept: more than any screen holds, but limited, since some agents print without a pause. */
const MAX_OUTPUT = 65_536

const TAKES_PASTES = '\x1b[?2004h'
/** The agent asks for a decision, mostly about a login or the folder, and would take the prompt for the answer. */
const QUESTION =
  /\by(es)?\/no?\b|\(y\)es|enter to (select|confirm|continue)|press (enter|any key)|\bdo you (want|trust)\b/i

/** Letters and digits only: what stays the same when a prompt is wrapped into a frame. */
function letters(text: string): string {
  return text.replace(/[^\p{L}\p{N}]+/gu, '')
}

/** Hands an agent its first task as the person would: pastes it when the agent is ready, and presses Return. */
export function pasteInitialPrompt(session: IPtySession, prompt: string): void {
  // A control character could end the paste, and the rest of the prompt would count as keys that the person pressed.
  const text = prompt.replaceAll(/\r\n?/g, '\n').replace(/(?![\n\t])\p{Cc}/gu, '')
  const [start, end] = [letters(text).slice(0, 20), letters(text).slice(-20)]
  let output = ''
  let takesPastes = false
  let hasAsked = false
  let pastes = 0
  let isDone = false
  let timer: NodeJS.Timeout | undefined
  const begin = performance.now()
  let startMs: number | undefined
  /** When the pasted text counts as dropped. */
  let deadline = 0

  const paste = () => {
    isDone = pastes === MAX_PASTES
    if (isDone) return
    pastes++
    output = ''
    session.write(takesPastes ? `\x1b[200~${text}\x1b[201~` : text.replaceAll('\n', ' '))
    // An agent that starts slowly also draws slowly.
    deadline = performance.now() + Math.max(DROPPED_MS, startMs ?? 0)
    pasteAtDeadline()
  }
  const pasteAtDeadline = () => {
    timer = setTimeout(paste, deadline - performance.now())
  }

  const look = () => {
    const screen = stripAnsi(output)
    const shown = letters(screen)
    // So far, the agent has only asked what its terminal can do.
    if (shown === '') return
    startMs ??= performance.now() - begin
    if (pastes > 0 && (shown.includes(start) || shown.includes(end) || /\[pasted/i.test(screen))) {
      isDone = true
      session.write('\r')
      return
    }
    const asks = QUESTION.test(screen)
    hasAsked ||= asks
    // The prompt may be drawn in several parts. An answered question has to be forgotten.
    if (asks || pastes === 0) output = ''
    // Before an agent takes pastes, it is hard to tell an answered question from an open one.
    if (asks || (hasAsked && !takesPastes)) return
    if (pastes === 0) paste()
    else pasteAtDeadline()
  }

  session.onData(chunk => {
    if (isDone) return
    output = (output + chunk).slice(-MAX_OUTPUT)
    takesPastes ||= output.includes(TAKES_PASTES)
    // Output without letters is an animation, which may never end.
    if (letters(stripAnsi(chunk)) === '') return
    clearTimeout(timer)
    timer = setTimeout(look, pastes > 0 ? ECHO_MS : QUIET_MS)
  })
  session.onExit(() => {
    isDone = true
    clearTimeout(timer)
  })
}
