import { createRPCController } from '#shared/rpc.ts'
import type { AppSettings, AppSettingsKey, ProviderCustomConfig } from '#shared/settings.ts'

import { appSettingsService, providerOverrideSettings } from './services.ts'

export const appSettingsController = createRPCController({
  get: (key: AppSettingsKey) => appSettingsService.get(key),
  getAll: () => appSettingsService.getAll(),
  getWithMeta: (key: AppSettingsKey) => appSettingsService.getWithMeta(key),
  update: (key: AppSettingsKey, value: AppSettings[AppSettingsKey]) => appSettingsService.update(key, value),
  reset: (key: AppSettingsKey) => appSettingsService.reset(key),
  resetField: (key: AppSettingsKey, field: string) => appSettingsService.resetField(key, field),
})

export const providerSettingsController = createRPCController({
  getAll: () => providerOverrideSettings.getAll(),
  getItem: (id: string) => providerOverrideSettings.getItem(id),
  getItemWithMeta: (id: string) => providerOverrideSettings.getItemWithMeta(id),
  updateItem: (id: string, config: ProviderCustomConfig) => providerOverrideSettings.updateItem(id, config),
  resetItem: (id: string) => providerOverrideSettings.resetItem(id),
  resetAll: () => providerOverrideSettings.resetAll(),
})
