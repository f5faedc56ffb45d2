export { IntegrationsCard } from './integrations-card.tsx'
export {
  IntegrationsProvider,
  useIntegrationsContext,
  type IntegrationsContext,
  type TrackerConnection,
} from './integrations-context.tsx'
