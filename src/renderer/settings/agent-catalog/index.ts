export { agentConfig, agentMeta, type AgentConfig } from './agent-config.ts'
export { AgentLogo } from './agent-logo.tsx'
export { getAgentInstallActionState } from './install-state.ts'
