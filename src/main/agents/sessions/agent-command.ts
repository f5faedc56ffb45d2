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
  /** Whether the agent runs on Windows. */
  isWindows?: boolean
  /** Whether the machine can start this command. By default, only the length of each argument is limited. */
  isPossible?: (command: string, args: string[]) => boolean
}

export interface AgentCommand {
  command: string
  args: string[]
  /** The first prompt, if it has to be typed: the agent accepts none as an argument, or it is too long for one. */
  typedPrompt?: string
}

/** The longest argument that Linux accepts has 128 KiB. */
const LONGEST_ARGUMENT_BYTES = 128_000
const hasPossibleLengths = (_: string, args: string[]) =>
  args.every(arg => Buffer.byteLength(arg) <= LONGEST_ARGUMENT_BYTES)

export function buildAgentCommand(options: AgentCommandOptions): AgentCommand {
  const { providerId, providerConfig: config = {}, autoApprove, initialPrompt, isResuming } = options
  const { isPossible = hasPossibleLengths, isWindows } = options
  const [command, ...first] = parseCliPrefix(config.cli, providerId, isWindows)
  first.push(...(config.defaultArgs ?? []), ...sessionArgs(options, config))
  if (autoApprove) first.push(...parseArgField(config.autoApproveFlag, isWindows))
  const last = parseArgField(config.extraArgs, isWindows)
  const args = [...first, ...last]
  if (isResuming || !initialPrompt) return { command, args }

  // An argument ends at a NUL character, and an agent would take a leading "-" for one of its options.
  const prompt = initialPrompt.replaceAll('\0', '').replace(/^-/, ' -')
  const withPrompt = [...first, ...parseArgField(config.initialPromptFlag, isWindows), prompt, ...last]
  const isTyped = getProvider(providerId)?.useKeystrokeInjection || !isPossible(command, withPrompt)
  return isTyped ? { command, args, typedPrompt: initialPrompt } : { command, args: withPrompt }
}

function sessionArgs(
  { providerId, sessionId, isResuming, isWindows }: AgentCommandOptions,
  config: ProviderCustomConfig,
): string[] {
  if (isResuming && config.resumeFlag) {
    return [...parseArgField(config.resumeFlag, isWindows), ...(config.sessionIdFlag ? [sessionId] : [])]
  }
  if (config.sessionIdFlag && (isResuming || !config.sessionIdOnResumeOnly)) {
    return [...parseArgField(config.sessionIdFlag, isWindows), sessionId]
  }
  const newConversationFlag = getProvider(providerId)?.newConversationFlag
  return !isResuming && newConversationFlag ? [newConversationFlag] : []
}

/** The variables that the person set for an agent, without those that have invalid names. */
export function resolveProviderEnv(config: ProviderCustomConfig | undefined): Record<string, string> | undefined {
  const entries = Object.entries(config?.env ?? {}).filter(([name]) => ENV_NAME_PATTERN.test(name))
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}
