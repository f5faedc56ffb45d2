import type { AgentProviderId } from '#shared/agent-catalog/index.ts'

import { agentConfig } from './agent-config.ts'

interface InstallAction {
  /** Whether the agent can be installed, so that the button is shown. */
  render: boolean
  disabled: boolean
  installing: boolean
  label: string
}

export function getAgentInstallActionState({
  agentId,
  canInstall,
  isInstalled,
  isInstalling,
}: {
  agentId: AgentProviderId
  canInstall: boolean
  isInstalled: boolean
  isInstalling: boolean
}): InstallAction {
  return {
    render: canInstall && !isInstalled,
    disabled: isInstalling,
    installing: isInstalling,
    label: `Install ${agentConfig[agentId].name}`,
  }
}
