const MIN_MESSAGE_LENGTH = 2

/** Commands to the agent's program, and short answers to its questions. */
const SKIP_PATTERN = /^(\/.*|y(es)?|no?|ok|q(uit)?|exit|help)$/is

/** Whether a line gives the agent something to do. */
export function isRealTaskInput(message: string): boolean {
  const text = message.trim()
  return text.length >= MIN_MESSAGE_LENGTH && /[a-z]/i.test(text) && !SKIP_PATTERN.test(text)
}
