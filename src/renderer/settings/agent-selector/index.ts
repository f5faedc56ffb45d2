export { AgentInstallButton } from './agent-install-button.tsx'
export { AgentSelector } from './agent-selector.tsx'
