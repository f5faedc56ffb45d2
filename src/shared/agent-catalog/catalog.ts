import { AGENT_PROVIDER_IDS, type AgentProviderDefinition, type AgentProviderId } from './definition.ts'
import { AGENT_PROVIDERS } from './providers.ts'

export const PROVIDER_MAP: ReadonlyMap<string, AgentProviderDefinition> = new Map(
  AGENT_PROVIDERS.map(provider => [provider.id, provider]),
)

export function getProvider(id: string): AgentProviderDefinition | undefined {
  return PROVIDER_MAP.get(id)
}

export function isValidProviderId(value: unknown): value is AgentProviderId {
  return (AGENT_PROVIDER_IDS as readonly unknown[]).includes(value)
}

export function listDetectableProviders(): AgentProviderDefinition[] {
  return AGENT_PROVIDERS.filter(provider => provider.detectable !== false && provider.commands.length > 0)
}

/** The fields with which people can change how an agent is started. */
const LAUNCH_OPTIONS = [
  'cli',
  'resumeFlag',
  'autoApproveFlag',
  'initialPromptFlag',
  'defaultArgs',
  'sessionIdFlag',
  'sessionIdOnResumeOnly',
] as const

export type AgentLaunchOptions = Pick<AgentProviderDefinition, (typeof LAUNCH_OPTIONS)[number]>

/** The launch options that each agent's record sets, by the agent's id. */
export const providerConfigDefaults: Readonly<Record<string, AgentLaunchOptions>> = Object.fromEntries(
  AGENT_PROVIDERS.map(provider => [
    provider.id,
    Object.fromEntries(LAUNCH_OPTIONS.filter(name => provider[name] !== undefined).map(name => [name, provider[name]])),
  ]),
)

/** Joins the agent's id and the conversation's id. The agent's hooks use the result to identify their session. */
export const CONV_SEP = '-conv-'

export function makePtyId(provider: string, conversationId: string): string {
  return provider + CONV_SEP + conversationId
}
