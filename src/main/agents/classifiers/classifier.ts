import { stripAnsi } from './strip-ansi.ts'

/** What an agent's output tells about its state. */
export type ClassifierResult =
  | {
      type: 'notification'
      notificationType: 'permission_prompt' | 'idle_prompt' | 'elicitation_dialog' | 'auth_success'
      /** The agent asks in words of its own, which hardly stand in anything else that it prints. */
      isExact?: true
      /** It asks this before its first work, such as for a login. */
      isFirst?: true
    }
  | { type: 'stop'; message: 'Task completed' }
  | { type: 'error' }
  /** The person has answered "No", and the agent has nothing to do until it is told what. */
  | { type: 'interrupted' }

export interface Classifier {
  add(chunk: string): void
  /**
   * Returns what the latest output says of the agent, and undefined when it says nothing. While the agent goes on
   * printing (`isPrinting`), only the questions count that agents ask in words of their own.
   */
  classify(isPrinting?: boolean): ClassifierResult | undefined
  reset(): void
}

type ClassifyText = (text: string, isPrinting: boolean) => ClassifierResult | undefined

/** How many readable characters of the latest output are examined. */
const MAX_TEXT = 4096
/** Output is only made readable when this much has come together, since it takes time. */
const MAX_RAW = 8 * MAX_TEXT

export function createProviderClassifier(classifyText: ClassifyText): Classifier {
  /** Begins with text that was made readable before. */
  let buffer = ''
  const shorten = () => {
    // That is enough, unless there is much in it that nobody reads.
    const end = readable(buffer.slice(-2 * MAX_TEXT))
    return (buffer = (end.length > MAX_TEXT + 100 ? end : readable(buffer)).slice(-MAX_TEXT))
  }
  return {
    add(chunk) {
      buffer += chunk
      if (buffer.length > MAX_RAW) shorten()
    },
    classify: (isPrinting = false) => classifyText(shorten(), isPrinting),
    reset: () => void (buffer = ''),
  }
}

/** What turns and blinks while an agent works or waits. It is drawn again and again, many times a second. */
const SPINNERS = /[\u2800-\u28ff⬝■◐◓◑◒○◎◉◦✢✳✶✻✽]/g
/** What fills the lines of boxes. In a wide terminal, a question is many characters long. */
const FILLING = /([ ─━═▀▄])\1{2,}/g

/** The text of the output without all that would push the words out of what is kept. */
function readable(output: string): string {
  return stripAnsi(output).replace(SPINNERS, '').replace(FILLING, '$1$1').replace(/\n\s+/g, '\n')
}
