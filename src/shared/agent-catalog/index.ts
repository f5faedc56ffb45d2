export {
  AGENT_PROVIDER_IDS,
  AGENT_PROVIDERS,
  type AgentLaunchOptions,
  type AgentProviderDefinition,
  type AgentProviderId,
  type AgentsWith,
  CONV_SEP,
  getProvider,
  isValidProviderId,
  LISTED_AGENT_IDS,
  listDetectableProviders,
  makePtyId,
  PROVIDER_MAP,
  providerConfigDefaults,
} from './catalog.ts'
export { AGENTS } from './agents.ts'
