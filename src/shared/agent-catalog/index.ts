export {
  type AgentLaunchOptions,
  CONV_SEP,
  getProvider,
  isValidProviderId,
  listDetectableProviders,
  makePtyId,
  PROVIDER_MAP,
  providerConfigDefaults,
} from './catalog.ts'
export { AGENT_PROVIDER_IDS, type AgentProviderDefinition, type AgentProviderId } from './definition.ts'
export { AGENT_PROVIDERS } from './providers.ts'
