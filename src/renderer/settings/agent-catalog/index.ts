export { type AgentConfig, agentConfig, agentMeta } from './agent-config.ts'
export { AgentLogo, type AgentLogoProps } from './agent-logo.tsx'
export { getAgentInstallActionState, getAgentInstallErrorMessage } from './install-state.ts'
