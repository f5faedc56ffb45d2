import { type Classifier, type ClassifierResult, createProviderClassifier } from './classifier.ts'

/** Something that agents print, and what it means. */
export interface OutputTest {
  pattern: RegExp
  /** Undefined if the agent is at work, however long it prints nothing. */
  verdict: ClassifierResult | undefined
  /** Searches all of the kept text, not only its end. */
  anywhere?: true
  isLoose?: true
  /** What stands in or below the agent's input. It is there while the agent works, too. */
  isPrompt?: true
}

/** Only the end of the output is searched, since earlier text says nothing about the current state. */
const TAIL_LENGTH = 500

/** Makes classifiers that run their tests in the given order; the first that matches counts. */
export function classifierOf(...tests: OutputTest[]): () => Classifier {
  const prompts = tests.filter(({ isPrompt }) => isPrompt)
  return () =>
    createProviderClassifier((text, isPrinting) => {
      const tail = text.slice(-TAIL_LENGTH)
      const prompt = Math.max(-1, ...prompts.map(({ pattern }) => lastIndexOf(tail, pattern)))
      return tests.find(({ pattern, verdict, anywhere, isLoose }) => {
        // Such a question counts even if something else on the screen still moves.
        const isExact = verdict?.type === 'notification' && verdict.isExact
        if (isPrinting && !isExact) return false
        return isLoose || isExact ? lastIndexOf(tail, pattern) > prompt : pattern.test(anywhere ? text : tail)
      })?.verdict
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
/** A question in the agent's own words. */
export const asks = (pattern: RegExp): OutputTest => ({
  pattern,
  verdict: { type: 'notification', notificationType: 'permission_prompt', isExact: true },
})
/** What the agent asks before its first work, such as for a login. */
export const asksFirst = (pattern: RegExp): OutputTest => ({
  pattern,
  verdict: { type: 'notification', notificationType: 'permission_prompt', isExact: true, isFirst: true },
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

export const failed = (pattern: RegExp): OutputTest => ({ pattern, verdict: { type: 'error' } })
export const works = (pattern: RegExp): OutputTest => ({ pattern, verdict: undefined })

/** The agent prints such words in its answers too, so they only count if its prompt was not printed after them. */
export const loosely = (test: OutputTest): OutputTest => ({ ...test, isLoose: true })

export const PERMISSION = loosely(
  // Some agents show "bypass permissions on" or "Auto-approve" below their prompt.
  permission(/(?<!auto-)approve|reject|(?<!bypass )permission|allow|confirm/i),
)
export const IDLE = idle(/Ready|Awaiting|Press Enter|Next command/i)
export const SIGN_IN = signIn(/Successfully authenticated|Login successful/i)
export const QUESTION = question(/What.*\?|How.*\?|Which.*\?|Please (provide|specify|clarify)/i)
/** The agent's prompt, if it is no choice between options and nothing that the person has sent before. */
const LAST_PROMPT = /[❯›>](?!\s*\d\.)(?![^]*\n[\s│┃|]*[❯›>●⏺•✻])/.source
/**
 * Hooks report no failed requests to the model's service. Then the screen ends with the error and the agent's prompt:
 * nothing else was said in between, and the agent does not try again.
 */
export const API_ERROR: OutputTest = {
  pattern: new RegExp(
    String.raw`^[^\p{L}\n]*(?:Please run \/login · )?(?:API Error|unexpected status \d|stream disconnected|exceeded retry limit|type":"error|We.re currently experiencing)\b(?:(?!retrying|\n\s*[●⏺•])[^])*?\n[\s│┃|]*${LAST_PROMPT}`,
    'imu',
  ),
  verdict: { type: 'error' },
  anywhere: true,
}
/** Hooks don't report this either. Only the agent's prompt follows the line. */
export const INTERRUPTED: OutputTest = {
  pattern: new RegExp(String.raw`^[^\p{L}\n]*(?:Conversation )?interrupted\b.*\n[^\p{L}❯›>]*${LAST_PROMPT}`, 'imu'),
  verdict: { type: 'interrupted' },
  anywhere: true,
}
/** Only for agents without hooks, since such words are printed by every run of tests. */
export const ERROR: OutputTest = {
  pattern: /error:|fatal:|exception|failed/i,
  verdict: { type: 'error' },
  anywhere: true,
}
