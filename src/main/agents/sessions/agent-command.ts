import { getProvider } from '#shared/agent-catalog/index.ts'
import type { ProviderCustomConfig } from '#shared/settings.ts'

import type { OwnSession } from '../own-sessions/index.ts'
import { ENV_NAME_PATTERN, parseArgField, parseCliPrefix } from './shell-words.ts'

export interface AgentCommandOptions {
  providerId: string
  /** The agent's launch options with the person's changes. */
  providerConfig?: ProviderCustomConfig
  autoApprove?: boolean
  initialPrompt?: string
  /** The conversation's id, by which the agent knows its own session too. */
  sessionId: string
  /** The agent continues its session if it can. */
  isResuming: boolean
  /** The session that it has to continue. */
  ownSession?: OwnSession
  /** Makes the agent report what it does. */
  reportArgs?: string[]
  /** Whether the agent runs on Windows. */
  isWindows?: boolean
  /** Whether the machine can start this command. By default, only the length of each argument is limited. */
  isPossible?: (command: string, args: string[]) => boolean
}

export interface AgentCommand {
  command: string
  args: string[]
  /** False if the agent begins a new session. */
  isResumed: boolean
  /** The first prompt, if it has to be typed: the agent accepts none as an argument, or it is too long for one. */
  typedPrompt?: string
}

/** The longest argument that Linux accepts has 128 KiB. */
const LONGEST_ARGUMENT_BYTES = 128_000
const hasPossibleLengths = (_: string, args: string[]) =>
  args.every(arg => Buffer.byteLength(arg) <= LONGEST_ARGUMENT_BYTES)

export function buildAgentCommand(options: AgentCommandOptions): AgentCommand {
  const { providerId, providerConfig: config = {}, autoApprove, initialPrompt, isResuming } = options
  const { isPossible = hasPossibleLengths, isWindows, reportArgs = [] } = options
  const [command, ...first] = parseCliPrefix(config.cli, providerId, isWindows)
  const resumeArgs = isResuming ? findResumeArgs(options, config) : undefined
  const isResumed = resumeArgs !== undefined
  first.push(...(config.defaultArgs ?? []), ...reportArgs, ...(resumeArgs ?? newSessionArgs(options, config)))
  if (autoApprove) first.push(...parseArgField(config.autoApproveFlag, isWindows))
  const last = parseArgField(config.extraArgs, isWindows)
  const args = [...first, ...last]
  if (isResumed || !initialPrompt) return { command, args, isResumed }

  // An argument ends at a NUL character. Agents take a leading "-" for an option, and Pi a leading "@" for a file.
  const prompt = initialPrompt.replaceAll('\0', '').replace(/^[-@]/, ' $&')
  const withPrompt = [...first, ...parseArgField(config.initialPromptFlag, isWindows), prompt, ...last]
  const isTyped = getProvider(providerId)?.useKeystrokeInjection || !isPossible(command, withPrompt)
  return isTyped ? { command, args, isResumed, typedPrompt: initialPrompt } : { command, args: withPrompt, isResumed }
}

/** Returns undefined for an agent that can't continue the conversation's session. */
function findResumeArgs(
  { providerId, sessionId, ownSession = 'last', isWindows }: AgentCommandOptions,
  { resumeFlag, sessionIdFlag }: ProviderCustomConfig,
): string[] | undefined {
  const ownId = typeof ownSession === 'object' ? ownSession.id : undefined
  if (sessionIdFlag) return [...parseArgField(resumeFlag || sessionIdFlag, isWindows), ownId ?? sessionId]
  const { newConversationFlag, resumeIdFlag, chooseSessionFlag } = getProvider(providerId) ?? {}
  // It never continues a session.
  if (!resumeFlag && !newConversationFlag) return []
  if (ownSession === 'last') return parseArgField(resumeFlag, isWindows)
  if (ownSession === 'none') return undefined
  if (ownId !== undefined && resumeIdFlag) return [resumeIdFlag, ownId]
  return chooseSessionFlag ? [chooseSessionFlag] : undefined
}

function newSessionArgs(
  { providerId, sessionId, isWindows }: AgentCommandOptions,
  { sessionIdFlag, sessionIdOnResumeOnly }: ProviderCustomConfig,
): string[] {
  if (sessionIdFlag && !sessionIdOnResumeOnly) return [...parseArgField(sessionIdFlag, isWindows), sessionId]
  const newConversationFlag = getProvider(providerId)?.newConversationFlag
  return newConversationFlag ? [newConversationFlag] : []
}

/** Whether the agent knows its session by the conversation's id, and can continue exactly that one. */
export function isSessionNamed(config: ProviderCustomConfig = {}): boolean {
  return Boolean(config.sessionIdFlag && config.resumeFlag && !config.sessionIdOnResumeOnly)
}

/** Whether the agent can continue exactly this session, and not only the last one in its folder. */
export function canResumeById(providerId: string, ownSession: OwnSession, config: ProviderCustomConfig = {}): boolean {
  if (typeof ownSession === 'string') return isSessionNamed(config)
  return Boolean(config.sessionIdFlag || (config.resumeFlag && getProvider(providerId)?.resumeIdFlag))
}

/** The variables that the person set for an agent, without those that have invalid names. */
export function resolveProviderEnv(config: ProviderCustomConfig | undefined): Record<string, string> | undefined {
  const entries = Object.entries(config?.env ?? {}).filter(([name]) => ENV_NAME_PATTERN.test(name))
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}
