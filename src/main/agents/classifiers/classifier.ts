import { stripAnsi } from './strip-ansi.ts'

/** What an agent's output tells about its state. */
export type ClassifierResult =
  | {
      type: 'notification'
      notificationType: 'permission_prompt' | 'idle_prompt' | 'elicitation_dialog' | 'auth_success'
    }
  | { type: 'stop'; message: 'Task completed' }
  | { type: 'error' }
  /** The person has answered "No", and the agent has nothing to do until it is told what. */
  | { type: 'interrupted' }

export interface Classifier {
  add(chunk: string): void
  /** Returns what the latest output says of the agent, and undefined when it says nothing. */
  classify(): ClassifierResult | undefined
  reset(): void
}

/** How many characters of the latest raw output are examined. */
const MAX_BUFFER = 4096

export function createProviderClassifier(classifyFn: (text: string) => ClassifierResult | undefined): Classifier {
  let buffer = ''
  return {
    add: chunk => void (buffer = (buffer + chunk).slice(-MAX_BUFFER)),
    classify: () => classifyFn(stripAnsi(buffer)),
    reset: () => void (buffer = ''),
  }
}
