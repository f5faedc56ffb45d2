export {
  AGENT_PROVIDER_IDS,
  AGENT_PROVIDERS,
  type AgentProviderId,
  type AgentsWith,
  CONV_SEP,
  getInstallCommand,
  getProvider,
  isValidProviderId,
  LISTED_AGENT_IDS,
  listDetectableProviders,
  makePtyId,
  providerConfigDefaults,
} from './catalog.ts'
export { AGENTS } from './agents.ts'
