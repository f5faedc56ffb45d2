export { IntegrationsCard } from './integrations-card.tsx'
export {
  IntegrationsProvider,
  useIntegrationsContext,
  type IntegrationsContext,
  type TrackerConnection,
} from './integrations-context.tsx'
export { ISSUE_PROVIDER_META } from './issue-trackers.ts'
export { ProviderLogo } from './provider-logo.tsx'
export { ISSUE_PROVIDER_ORDER } from './tracker-order.ts'
