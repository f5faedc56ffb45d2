export { agentConfig, agentMeta, type AgentConfig } from './agent-config.ts'
export { AgentLogo } from './agent-logo.tsx'
export { getAgentInstallActionState, getAgentInstallErrorMessage } from './install-state.ts'
