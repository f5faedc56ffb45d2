import type { AgentProviderId } from '#shared/agent-catalog/index.ts'
import type { DependencyInstallError } from '#shared/dependencies.ts'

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

/** Returns the message that is shown when an agent could not be installed. */
export function getAgentInstallErrorMessage(error: DependencyInstallError): string {
  switch (error.type) {
    case 'command-failed':
      return error.output ? `${error.message} ${error.output}` : error.message
    case 'unknown-dependency':
      return `Unknown dependency: ${error.id}`
    case 'no-install-command':
      return `No install command is available for ${error.id}.`
    case 'not-detected-after-install':
      return 'The agent was not detected after installation.'
    default:
      return error.message
  }
}
