/*
 * Draws the small install button that the agent lists share. It keeps no state: the caller passes
 * in what it knows about the agent, and one shared function turns that into visibility, label,
 * disabled state and progress.
 */
import { Download } from 'lucide-react'

import type { AgentProviderId } from '#shared/agent-catalog/index.ts'

import { IconButton, Spinner, type IconButtonProps } from '../../core/ui/index.ts'
import { getAgentInstallActionState } from '../agent-catalog/index.ts'

interface AgentInstallButtonProps {
  agentId: AgentProviderId
  canInstall: boolean
  isInstalled: boolean
  isInstalling: boolean
  onInstall: IconButtonProps['onClick']
  disabled?: boolean
  /** The side of its tooltip. */
  side?: IconButtonProps['side']
}

/** The button to install an agent. Renders nothing if the agent is installed. */
export function AgentInstallButton({ onInstall, disabled = false, side = 'right', ...agent }: AgentInstallButtonProps) {
  // `agent` holds the four props that aren't destructured. The caller's `disabled` is added later
  // and can only restrict the result further.
  const state = getAgentInstallActionState(agent)
  if (!state.render) return null
  return (
    <IconButton
      label={state.label}
      side={side}
      size="icon-xs"
      disabled={disabled || state.disabled}
      onClick={onInstall}
    >
      {state.installing ? <Spinner size="sm" /> : <Download />}
    </IconButton>
  )
}
