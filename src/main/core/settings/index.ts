export { appSettingsController, providerSettingsController } from './controllers.ts'
export { appSettingsService, providerOverrideSettings } from './services.ts'
export { settingEvents } from './setting-events.ts'
export { validate } from './stored-settings.ts'
