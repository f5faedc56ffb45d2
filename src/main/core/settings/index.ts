export { appSettingsController, providerSettingsController } from './controllers.ts'
export { getDefaultLocalWorktreeDirectory } from './defaults.ts'
export { appSettingsService, providerOverrideSettings } from './services.ts'
export { validate } from './stored-settings.ts'
