/** Every agent's id. Where a first agent is looked for, this order counts and not the table's. */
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

/** How one agent program is found, installed, started and shown. Flags of several words become several arguments. */
export interface AgentProviderDefinition {
  id: AgentProviderId
  name: string
  description: string
  docUrl: string
  /** One line for the person's shell. */
  installCommand: string
  /** Names under which the program may be found, the likeliest first. */
  commands: string[]
  /** Make the program print its version. */
  versionArgs: string[]
  /** The command that starts the agent, with arguments that always follow it. */
  cli?: string
  /** Lets the agent act without asking. */
  autoApproveFlag?: string
  /** Stands before the first prompt. Empty or absent, the prompt is an argument of its own. */
  initialPromptFlag?: string
  /** Continues the agent's previous session. */
  resumeFlag?: string
  /** Stands before the id of the conversation, which the agent then takes as its session's. */
  sessionIdFlag?: string
  /** The agent knows a session's id only when it comes back to it. */
  sessionIdOnResumeOnly?: boolean
  /** Without it the agent continues the last session of the folder. */
  newConversationFlag?: string
  /** The first prompt does not go on the command line. */
  useKeystrokeInjection?: boolean
  defaultArgs?: string[]
  /** Typed inside the agent, it switches to planning. */
  planActivateCommand?: string
  /** Starts an agent that has no `cli`. */
  autoStartCommand?: string
  /** File name of the logo among the window's pictures. */
  icon: string
  alt: string
  invertInDark?: boolean
  terminalOnly: boolean
  /** Tells its state through hooks, so that its output need not be read for it. */
  supportsHooks?: boolean
  /** False keeps the agent out of the search for installed programs. */
  detectable?: boolean
}
