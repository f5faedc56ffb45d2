/** Every agent's id. The first agent that is offered is chosen in this order, not in the order of `AGENT_PROVIDERS`. */
export const AGENT_PROVIDER_IDS = [
  'codex',
  'claude',
  'devin',
  'qwen',
  'droid',
  'gemini',
  'cursor',
  'copilot',
  'amp',
  'opencode',
  'hermes',
  'charm',
  'auggie',
  'goose',
  'kimi',
  'kilocode',
  'kiro',
  'rovo',
  'cline',
  'continue',
  'codebuff',
  'mistral',
  'jules',
  'junie',
  'pi',
  'letta',
  'autohand',
] as const

export type AgentProviderId = (typeof AGENT_PROVIDER_IDS)[number]

/**
 * How an agent program is found, installed, started and shown. Flags of several words are split into several arguments.
 */
export interface AgentProviderDefinition {
  id: AgentProviderId
  name: string
  description: string
  docUrl: string
  /** A command line that runs in the person's shell. */
  installCommand: string
  /** Possible names of the program, the likeliest first. */
  commands: string[]
  /** Arguments that make the program print its version. */
  versionArgs: string[]
  /** The command that starts the agent, including arguments that are always passed. */
  cli?: string
  /** Lets the agent act without asking for permission. */
  autoApproveFlag?: string
  /** Precedes the first prompt. If it is empty or missing, the prompt is passed as a plain argument. */
  initialPromptFlag?: string
  /** Makes the agent continue its previous session. */
  resumeFlag?: string
  /** Precedes the conversation's id, which the agent then uses as its session id. */
  sessionIdFlag?: string
  /** The agent accepts a session id only when it resumes that session. */
  sessionIdOnResumeOnly?: boolean
  /** Starts a new session. Without it the agent continues the last session of the folder. */
  newConversationFlag?: string
  /** The first prompt is typed into the terminal instead of being passed on the command line. */
  useKeystrokeInjection?: boolean
  defaultArgs?: string[]
  /** Switches the agent to planning when it is typed in its terminal. */
  planActivateCommand?: string
  /** The command for an agent that has no `cli`. */
  autoStartCommand?: string
  /** File name of the logo in the window's `PICTURES`. */
  icon: string
  alt: string
  invertInDark?: boolean
  terminalOnly: boolean
  /** The agent reports its state through hooks, so its output is not searched for it. */
  supportsHooks?: boolean
  /** False excludes the agent from the search for installed programs. */
  detectable?: boolean
}
