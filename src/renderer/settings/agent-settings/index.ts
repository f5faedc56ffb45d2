export { CliAgentsList } from './cli-agents-list.tsx'
export { DefaultAgentSettingsCard } from './default-agent-settings-card.tsx'
