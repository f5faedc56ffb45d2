import { getProvider } from '#shared/agent-catalog/index.ts'
import type { ProviderCustomConfig } from '#shared/settings.ts'

import { ENV_NAME_PATTERN, parseArgField, parseCliPrefix } from './shell-words.ts'

export interface AgentCommandOptions {
  providerId: string
  /** The agent's launch options with the person's changes. */
  providerConfig?: ProviderCustomConfig
  autoApprove?: boolean
  initialPrompt?: string
  /** The conversation's id, by which the agent knows its own session too. */
  sessionId: string
  isResuming: boolean
}

/** The longest argument that the system accepts. Linux allows 128 KB, and Windows 8,191 characters for a whole line. */
const LONGEST_PROMPT_BYTES = process.platform === 'win32' ? 6000 : 128_000

/** Whether the first prompt has to be typed, because the agent accepts none as an argument or none of this length. */
export function isPromptTyped(providerId: string, prompt: string): boolean {
  return getProvider(providerId)?.useKeystrokeInjection || Buffer.byteLength(prompt) > LONGEST_PROMPT_BYTES
}

export function buildAgentCommand(options: AgentCommandOptions): { command: string; args: string[] } {
  const { providerId, providerConfig: config = {}, autoApprove, initialPrompt, isResuming } = options
  const [command, ...args] = parseCliPrefix(config.cli, providerId)
  args.push(...(config.defaultArgs ?? []), ...sessionArgs(options, config))
  if (autoApprove) args.push(...parseArgField(config.autoApproveFlag))
  if (!isResuming && initialPrompt && !isPromptTyped(providerId, initialPrompt)) {
    // An argument ends at a NUL character, and an agent would take a leading "-" for one of its options.
    const prompt = initialPrompt.replaceAll('\0', '').replace(/^-/, ' -')
    args.push(...parseArgField(config.initialPromptFlag), prompt)
  }
  args.push(...parseArgField(config.extraArgs))
  return { command, args }
}

function sessionArgs(
  { providerId, sessionId, isResuming }: AgentCommandOptions,
  config: ProviderCustomConfig,
): string[] {
  if (isResuming && config.resumeFlag) {
    return [...parseArgField(config.resumeFlag), ...(config.sessionIdFlag ? [sessionId] : [])]
  }
  if (config.sessionIdFlag && (isResuming || !config.sessionIdOnResumeOnly)) {
    return [...parseArgField(config.sessionIdFlag), sessionId]
  }
  const newConversationFlag = getProvider(providerId)?.newConversationFlag
  return !isResuming && newConversationFlag ? [newConversationFlag] : []
}

/** The variables that the person set for an agent, without those that have invalid names. */
export function resolveProviderEnv(config: ProviderCustomConfig | undefined): Record<string, string> | undefined {
  const entries = Object.entries(config?.env ?? {}).filter(([name]) => ENV_NAME_PATTERN.test(name))
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}
