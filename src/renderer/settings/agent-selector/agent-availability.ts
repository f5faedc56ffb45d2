import type { AgentProviderId } from '#shared/agent-catalog/index.ts'
import type { DependencyState } from '#shared/dependencies.ts'

import { dependencies } from '../../core/dependencies/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import { agentConfig } from '../agent-catalog/index.ts'

export interface AgentOption {
  value: AgentProviderId
  label: string
  /** True if the agent is not installed. */
  disabled: boolean
}

export interface AgentGroup {
  value: 'installed' | 'not-installed'
  label: string
  items: AgentOption[]
}

const AGENT_IDS = Object.keys(agentConfig) as AgentProviderId[]

export function buildAgentGroups(
  installedAgents: readonly string[],
  assumedInstalledAgents: readonly string[] = [],
): AgentGroup[] {
  const installed = new Set([...installedAgents, ...assumedInstalledAgents])
  const options = (isInstalled: boolean) =>
    AGENT_IDS.filter(id => installed.has(id) === isInstalled).map(id => ({
      value: id,
      label: agentConfig[id].name,
      disabled: !isInstalled,
    }))
  const groups: AgentGroup[] = [
    { value: 'installed', label: 'Installed', items: options(true) },
    { value: 'not-installed', label: 'Not installed', items: options(false) },
  ]
  return groups.filter(({ items }) => items.length > 0)
}

export interface AgentAvailability {
  groups: AgentGroup[]
  /** Keyed by the dependency's id. Null until they have loaded. */
  dependencyData: Record<string, DependencyState> | null
  installingAgents: ReadonlySet<AgentProviderId>
  /** Shows the result to the person. */
  installAgent: (agentId: AgentProviderId) => Promise<void>
}

/**
 * Returns the agents that are installed on a host, or on this machine without `connectionId`. The selected agent
 * (`value`) counts as installed until the list has loaded. Only for MobX observers.
 */
export function useAgentAvailability({
  connectionId,
  value,
}: {
  connectionId?: string
  value?: AgentProviderId | null
}): AgentAvailability {
  const dependencyData = (connectionId ? dependencies.getRemote(connectionId) : dependencies.local).data
  const installed = Object.values(dependencyData ?? {})
    .filter(({ category, status }) => category === 'agent' && status === 'available')
    .map(({ id }) => id)
  const isAssumed = value && !dependencyData?.[value]
  return {
    groups: buildAgentGroups(installed, isAssumed ? [value] : []),
    dependencyData,
    installingAgents: new Set(AGENT_IDS.filter(id => dependencies.isInstalling(id, connectionId))),
    installAgent: async agentId => {
      if (dependencies.isInstalling(agentId, connectionId)) return
      try {
        const result = await dependencies.install(agentId, connectionId)
        if (result.success) {
          toast({ title: 'Agent installed', description: `${agentConfig[agentId].name} is ready.` })
        } else {
          toastFailure('Install failed', result.error.message)
        }
      } catch (error) {
        toastFailure('Install failed', error)
      }
    },
  }
}
