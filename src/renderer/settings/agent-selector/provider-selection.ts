import { useState } from 'react'

import { AGENT_PROVIDER_IDS, isValidProviderId, type AgentProviderId } from '#shared/agent-catalog/index.ts'
import { DEFAULT_AGENT_ID } from '#shared/settings.ts'

import { dependencies } from '../../core/dependencies/index.ts'
import { useAppSettingsKey } from '../../core/settings/index.ts'

interface ConversationProviderSelection {
  providerId: AgentProviderId | null
  /** True if there is no agent, or if the chosen one is not installed. */
  createDisabled: boolean
}

interface SelectionOptions {
  defaultProviderId: AgentProviderId
  /** The agent that the person chose in the dialog. */
  providerOverride: AgentProviderId | null
  /** The first of these replaces a default that is not installed. */
  installedProviderIds: readonly AgentProviderId[]
  availabilityKnown: boolean
}

/** Returns the agent that is preselected in a dialog. If the default one is not installed, another one is used. */
export function resolveConversationProviderSelection({
  defaultProviderId,
  providerOverride,
  installedProviderIds,
  availabilityKnown,
}: SelectionOptions): ConversationProviderSelection {
  const canRun = (id: AgentProviderId) => !availabilityKnown || installedProviderIds.includes(id)
  const fallback = canRun(defaultProviderId) ? defaultProviderId : (installedProviderIds[0] ?? null)
  const providerId = providerOverride ?? fallback
  return { providerId, createDisabled: providerId === null || !canRun(providerId) }
}

/**
 * Only for MobX observers. Considers the agents that are installed on the host, or on this machine without
 * `connectionId`. Where the `preferred` agent is installed, it comes before the person's default one.
 */
export function useEffectiveProvider(connectionId?: string, preferred?: AgentProviderId) {
  const [providerOverride, setProviderOverride] = useState<AgentProviderId | null>(null)
  const { value: setting } = useAppSettingsKey('defaultAgent')
  const statuses = (connectionId ? dependencies.getRemote(connectionId) : dependencies.local).data
  const installedProviderIds = AGENT_PROVIDER_IDS.filter(id => statuses?.[id]?.status === 'available')
  const isPreferred = preferred && (statuses === null || installedProviderIds.includes(preferred))
  const ownDefault = isValidProviderId(setting) ? setting : DEFAULT_AGENT_ID
  const selection = resolveConversationProviderSelection({
    defaultProviderId: isPreferred ? preferred : ownDefault,
    providerOverride,
    installedProviderIds,
    availabilityKnown: statuses !== null,
  })
  return { ...selection, setProviderOverride }
}
