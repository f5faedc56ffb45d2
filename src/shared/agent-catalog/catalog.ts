import { AGENTS } from './agents.ts'
import type { AgentRecord } from './definition.ts'

export type AgentProviderId = keyof typeof AGENTS

/** The agents whose record has this field, for tables of what a record cannot hold. */
export type AgentsWith<Field extends keyof AgentRecord> = {
  [Id in AgentProviderId]: (typeof AGENTS)[Id] extends Record<Field, unknown> ? Id : never
}[AgentProviderId]

export interface AgentProviderDefinition extends AgentRecord {
  id: AgentProviderId
}

export const AGENT_PROVIDERS: readonly AgentProviderDefinition[] = Object.entries<AgentRecord>(AGENTS).map(
  ([id, agent]) => ({ id: id as AgentProviderId, ...agent }),
)

function inOrder(order: keyof AgentRecord['position']): readonly AgentProviderId[] {
  return AGENT_PROVIDERS.toSorted((a, b) => a.position[order] - b.position[order]).map(({ id }) => id)
}

/** Every agent's id. The first installed one is offered when the default agent is missing. */
export const AGENT_PROVIDER_IDS = inOrder('offered')

/** Every agent's id, in the order of the lists in which people choose an agent. */
export const LISTED_AGENT_IDS = inOrder('listed')

export const PROVIDER_MAP: ReadonlyMap<string, AgentProviderDefinition> = new Map(
  AGENT_PROVIDERS.map(provider => [provider.id, provider]),
)

export function getProvider(id: string): AgentProviderDefinition | undefined {
  return PROVIDER_MAP.get(id)
}

/** Returns undefined if the agent can't be installed by a command on this system. */
export function getInstallCommand(agent: AgentRecord, platform: string): string | undefined {
  const { installCommand, windowsInstallCommand = installCommand } = agent
  return platform === 'win32' ? (windowsInstallCommand ?? undefined) : installCommand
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
