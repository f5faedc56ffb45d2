export { AgentInstallButton } from './agent-install-button.tsx'
export { useAgentAvailability } from './agent-availability.ts'
export { AgentSelector } from './agent-selector.tsx'
export { useEffectiveProvider } from './provider-selection.ts'
