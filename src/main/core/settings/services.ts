import { providerConfigDefaults } from '#shared/agent-catalog/index.ts'
import { type ProviderCustomConfig, providerCustomConfigEntrySchema } from '#shared/settings.ts'

import { OverrideSettings } from './override-settings.ts'
import { SettingsStore } from './settings-store.ts'

export const appSettingsService = new SettingsStore()

/** How each agent is started, with the person's changes. */
export const providerOverrideSettings = new OverrideSettings<ProviderCustomConfig>({
  rowKey: 'providerConfigs',
  defaults: providerConfigDefaults,
  schema: providerCustomConfigEntrySchema,
})
