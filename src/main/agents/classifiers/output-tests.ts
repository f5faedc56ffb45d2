import { type Classifier, type ClassifierResult, createProviderClassifier } from './classifier.ts'

/** Something that agents print, and what it means. */
export interface OutputTest {
  pattern: RegExp
  verdict: ClassifierResult
  /** Searches all of the kept text, not only its end. */
  anywhere?: true
  /** The agent prints such words in its answers too, so they only count if its prompt was not printed after them. */
  isLoose?: true
  /** What stands in or below the agent's input. It is there while the agent works, too. */
  isPrompt?: true
}

/** Only the end of the output is searched, since earlier text says nothing about the current state. */
const TAIL_LENGTH = 500

/** What fills the lines of boxes. In a wide terminal, a question is many characters long. */
const FILLING = /([ ─━═▀▄])\1{2,}/g

/** Makes classifiers that run their tests in the given order; the first that matches counts. */
export function classifierOf(...tests: OutputTest[]): () => Classifier {
  const prompts = tests.filter(({ isPrompt }) => isPrompt)
  return () =>
    createProviderClassifier(text => {
      const tail = text.replace(FILLING, '$1$1').slice(-TAIL_LENGTH)
      const prompt = Math.max(-1, ...prompts.map(({ pattern }) => lastIndexOf(tail, pattern)))
      return tests.find(({ pattern, anywhere, isLoose }) =>
        isLoose ? lastIndexOf(tail, pattern) > prompt : pattern.test(anywhere ? text : tail),
      )?.verdict
    })
}

/** Returns -1 if nothing matches. */
function lastIndexOf(text: string, pattern: RegExp): number {
  const matches = text.matchAll(new RegExp(pattern, `${pattern.flags}g`))
  return [...matches].at(-1)?.index ?? -1
}

export const permission = (pattern: RegExp): OutputTest => ({
  pattern,
  verdict: { type: 'notification', notificationType: 'permission_prompt' },
})
export const idle = (pattern: RegExp): OutputTest => ({
  pattern,
  verdict: { type: 'notification', notificationType: 'idle_prompt' },
})
/** The agent's own prompt, or a line that is always near it. */
export const prompt = (pattern: RegExp): OutputTest => ({ ...idle(pattern), isPrompt: true })
export const question = (pattern: RegExp): OutputTest => ({
  pattern,
  verdict: { type: 'notification', notificationType: 'elicitation_dialog' },
})
export const signIn = (pattern: RegExp): OutputTest => ({
  pattern,
  verdict: { type: 'notification', notificationType: 'auth_success' },
  anywhere: true,
})
export const stop = (pattern: RegExp): OutputTest => ({
  pattern,
  verdict: { type: 'stop', message: 'Task completed' },
})

export const PERMISSION: OutputTest = {
  // Claude Code shows "bypass permissions on" below its prompt.
  ...permission(/approve|reject|(?<!bypass )permission|allow|confirm/i),
  isLoose: true,
}
export const IDLE = idle(/Ready|Awaiting|Press Enter|Next command/i)
export const SIGN_IN = signIn(/Successfully authenticated|Login successful/i)
export const QUESTION = question(/What.*\?|How.*\?|Which.*\?|Please (provide|specify|clarify)/i)
/**
 * Hooks report no failed requests to the model's service. Then the screen ends with the error and the agent's prompt:
 * nothing else was said in between, the agent does not try again, and the prompt is no choice between options.
 */
export const API_ERROR: OutputTest = {
  pattern:
    /^[^\p{L}\n]*(?:Please run \/login · )?(?:API Error|unexpected status \d|stream disconnected|exceeded retry limit)\b(?:(?!retrying|\n\s*[●⏺•])[^])*?\n[\s│┃|]*[❯›>](?!\s*\d\.)/imu,
  verdict: { type: 'error' },
  anywhere: true,
}
/** Hooks don't report this either. Only the agent's prompt follows the line. */
export const INTERRUPTED: OutputTest = {
  pattern: /^[^\p{L}\n]*(?:Conversation )?interrupted\b.*\n[^\p{L}❯›>]*[❯›>](?!\s*\d\.)/imu,
  verdict: { type: 'interrupted' },
  anywhere: true,
}
/** Only for agents without hooks, since such words are printed by every run of tests. */
export const ERROR: OutputTest = {
  pattern: /error:|fatal:|exception|failed/i,
  verdict: { type: 'error' },
  anywhere: true,
}
