import { useState } from 'react'

import { AGENT_PROVIDER_IDS, isValidProviderId, type AgentProviderId } from '#shared/agent-catalog/index.ts'
import { DEFAULT_AGENT_ID } from '#shared/settings.ts'

import { dependencies } from '../../core/dependencies/index.ts'
import { useAppSettingsKey } from '../../core/settings/index.ts'

interface ConversationProviderSelection {
  providerId: AgentProviderId | null
  /** There is no agent, or the chosen one is known to be missing. */
  createDisabled: boolean
}

interface SelectionOptions {
  defaultProviderId: AgentProviderId
  /** What the person chose in the dialog. */
  providerOverride: AgentProviderId | null
  /** In the order in which they stand in for a missing default. */
  installedProviderIds: readonly AgentProviderId[]
  availabilityKnown: boolean
}

/** The agent that a dialog begins with. The default one gives way to one that is installed. */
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

/** Only for observers: it follows what is installed on this machine or, with a connection, on that host. */
export function useEffectiveProvider(connectionId?: string) {
  const [providerOverride, setProviderOverride] = useState<AgentProviderId | null>(null)
  const { value: setting } = useAppSettingsKey('defaultAgent')
  const statuses = (connectionId ? dependencies.getRemote(connectionId) : dependencies.local).data
  const selection = resolveConversationProviderSelection({
    defaultProviderId: isValidProviderId(setting) ? setting : DEFAULT_AGENT_ID,
    providerOverride,
    installedProviderIds: AGENT_PROVIDER_IDS.filter(id => statuses?.[id]?.status === 'available'),
    availabilityKnown: statuses !== null,
  })
  return { ...selection, setProviderOverride }
}
