import { isValidProviderId, type AgentProviderId } from '#shared/agent-catalog/index.ts'

import type { Classifier } from './classifier.ts'
import {
  API_ERROR,
  classifierOf,
  ERROR,
  IDLE,
  idle,
  INTERRUPTED,
  PERMISSION,
  permission,
  prompt,
  QUESTION,
  question,
  SIGN_IN,
  signIn,
  stop,
} from './output-tests.ts'

export const createAmpClassifier = classifierOf(
  PERMISSION,
  IDLE,
  prompt(/Type your message/i),
  SIGN_IN,
  QUESTION,
  ERROR,
)

export const createAuggieClassifier = classifierOf(
  PERMISSION,
  IDLE,
  prompt(/auggie\s*>/i),
  SIGN_IN,
  question(/What.*\?|How can I|Please provide/i),
  ERROR,
)

export const createAutohandClassifier = classifierOf(PERMISSION, IDLE, SIGN_IN, QUESTION, ERROR)

export const createCharmClassifier = classifierOf(
  PERMISSION,
  idle(/Ready|Awaiting|Press Enter/i),
  prompt(/crush\s*>/i),
  SIGN_IN,
  question(/What.*\?|Choose|Select/i),
  ERROR,
)

export const createClineClassifier = classifierOf(
  PERMISSION,
  stop(/Task completed|Done\./i),
  IDLE,
  prompt(/cline\s*>/i),
  SIGN_IN,
  question(/What.*\?|How can I|Please.*:/i),
  ERROR,
)

export const createCodebuffClassifier = classifierOf(
  PERMISSION,
  idle(/Ready|Awaiting|Press Enter/i),
  prompt(/codebuff\s*>/i),
  SIGN_IN,
  question(/What.*\?|Enter.*command/i),
  ERROR,
)

export const createContinueClassifier = classifierOf(
  PERMISSION,
  idle(/Ready|Awaiting|Press Enter/i),
  prompt(/(cn|continue)\s*>/i),
  SIGN_IN,
  question(/What.*\?|How can I|Next step/i),
  ERROR,
)

export const createCopilotClassifier = classifierOf(
  permission(/Do you want to|Confirm with number keys|approve all file operations|Yes, and approve/i),
  prompt(/@ to mention files|\/ for commands/i),
  idle(/Ready|Press Enter|Next step/i),
  SIGN_IN,
  QUESTION,
  ERROR,
)

export const createCursorClassifier = classifierOf(
  permission(/Run this command\?/i),
  PERMISSION,
  prompt(/Add a follow-up/i),
  prompt(/Auto\s*\n\s*\/\s*commands/i),
  SIGN_IN,
  QUESTION,
  ERROR,
)

export const createDevinClassifier = classifierOf(
  PERMISSION,
  permission(/accept edits|bypass/i),
  prompt(/Type @|\/help|\/mode|\/plan|\/ask|What would you like|Start coding/i),
  IDLE,
  SIGN_IN,
  signIn(/Authenticated as/i),
  QUESTION,
  ERROR,
)

export const createDroidClassifier = classifierOf(
  PERMISSION,
  idle(/Ready|Awaiting|Press Enter/i),
  SIGN_IN,
  signIn(/API key valid/i),
  QUESTION,
  ERROR,
)

/** Gemini's prompt can show the editing mode in capitals. The other text in its output is ambiguous. */
export const createGeminiClassifier = classifierOf(
  permission(/Action Required/i),
  prompt(/\[INSERT\]|\[NORMAL\]|Type your message/),
)

export const createGooseClassifier = classifierOf(
  permission(/do you allow\?/i),
  PERMISSION,
  idle(/Session.*(started|resumed)/i),
  idle(/Ready|Awaiting|Press Enter/i),
  prompt(/goose\s*>|\( O\)>/i),
  SIGN_IN,
  question(/What.*\?|How can I|Choose/i),
  ERROR,
)

export const createJulesClassifier = classifierOf(
  PERMISSION,
  idle(/Ready|Awaiting|Press Enter|Jules/i),
  SIGN_IN,
  signIn(/Signed in/i),
  QUESTION,
  ERROR,
)

export const createJunieClassifier = classifierOf(
  PERMISSION,
  permission(/brave mode/i),
  IDLE,
  idle(/Junie/i),
  SIGN_IN,
  signIn(/authenticated with Junie/i),
  QUESTION,
  ERROR,
)

export const createKilocodeClassifier = classifierOf(
  PERMISSION,
  stop(/✓\s*Task Completed|Checkpoint Saved/i),
  prompt(/Type a message or \/command|What would you like to work on/i),
  IDLE,
  prompt(/\/help for commands|\/mode to switch mode|! for shell mode/i),
  SIGN_IN,
  QUESTION,
  ERROR,
)

export const createKimiClassifier = classifierOf(
  PERMISSION,
  IDLE,
  prompt(/\/help|\/setup/i),
  prompt(/kimi\s*>/i),
  SIGN_IN,
  question(/What.*\?|How can I|Please.*:/i),
  ERROR,
)

export const createKiroClassifier = classifierOf(PERMISSION, IDLE, idle(/Kiro CLI/i), SIGN_IN, QUESTION, ERROR)

export const createLettaClassifier = classifierOf(
  PERMISSION,
  prompt(/Press\s+Tab|\/help|\/connect|\/model|\/agents/i),
  prompt(/letta\s*>|^\s*>\s*$/im),
  signIn(/Successfully authenticated|Successfully connected|Login successful/i),
  QUESTION,
  ERROR,
)

export const createMistralClassifier = classifierOf(
  permission(/\[y\/n\]|Continue\?|Approve|Reject|Cancel/i),
  stop(/✓|✔|Completed|Finished|Done\.|Task completed/i),
  idle(/Type.*message|Enter.*prompt/i),
  idle(/What would you like|How can I help/i),
  IDLE,
  prompt(/\bvibe\s*>/i),
  // A prompt that is only a sign. In longer output the sign may mean anything.
  idle(/^(?=[^]*[›»>])[^]{0,99}$/),
  SIGN_IN,
  signIn(/API key accepted/i),
  question(/What.*\?|Please.*:/i),
  ERROR,
)

export const createOpenCodeClassifier = classifierOf(
  API_ERROR,
  permission(/Permission required/i),
  PERMISSION,
  prompt(/Type your message|ctrl\+p commands/i),
  IDLE,
  SIGN_IN,
  QUESTION,
)

export const createPiClassifier = classifierOf(API_ERROR, PERMISSION, IDLE, SIGN_IN, QUESTION, {
  ...stop(/"type"\s*:\s*"agent_end"/i),
  anywhere: true,
})

export const createQwenClassifier = classifierOf(
  PERMISSION,
  stop(/Task completed|Finished/i),
  IDLE,
  prompt(/qwen\s*>|Type your message/i),
  SIGN_IN,
  question(/What.*\?|How can I|Please.*:/i),
  ERROR,
)

export const createRovoClassifier = classifierOf(
  PERMISSION,
  IDLE,
  idle(/rovodev/i),
  SIGN_IN,
  signIn(/connected|session started/i),
  QUESTION,
  ERROR,
)

const GENERIC_TESTS = [
  permission(/\[y\/n\]|Continue\?/i),
  // Claude Code and Codex.
  permission(/Do you want to|Would you like to (run|make|grant|proceed)/i),
  PERMISSION,
  stop(/✓|✔|Task completed|Finished|Done\./i),
  IDLE,
  prompt(/Add a follow-up/i),
  // Claude Code and Codex.
  prompt(/\? for shortcuts|shift\+tab to cycle|context left/i),
  SIGN_IN,
  signIn(/API key accepted|API key valid/i),
  QUESTION,
]

/** For agents without a classifier of their own. */
export const createGenericClassifier = classifierOf(...GENERIC_TESTS, ERROR)

/** For agents that mostly report by hooks. */
const createHookedClassifier = classifierOf(API_ERROR, INTERRUPTED, ...GENERIC_TESTS)

const classifierFactories: Readonly<Record<AgentProviderId, () => Classifier>> = {
  amp: createAmpClassifier,
  auggie: createAuggieClassifier,
  autohand: createAutohandClassifier,
  charm: createCharmClassifier,
  claude: createHookedClassifier,
  cline: createClineClassifier,
  codebuff: createCodebuffClassifier,
  codex: createHookedClassifier,
  continue: createContinueClassifier,
  copilot: createCopilotClassifier,
  cursor: createCursorClassifier,
  devin: createDevinClassifier,
  droid: createDroidClassifier,
  gemini: createGeminiClassifier,
  goose: createGooseClassifier,
  hermes: createGenericClassifier,
  jules: createJulesClassifier,
  junie: createJunieClassifier,
  kilocode: createKilocodeClassifier,
  kimi: createKimiClassifier,
  kiro: createKiroClassifier,
  letta: createLettaClassifier,
  mistral: createMistralClassifier,
  opencode: createOpenCodeClassifier,
  pi: createPiClassifier,
  qwen: createQwenClassifier,
  rovo: createRovoClassifier,
}

export function createClassifier(providerId: string): Classifier {
  return (isValidProviderId(providerId) ? classifierFactories[providerId] : createGenericClassifier)()
}
