export { LocalProjectSettingsProvider } from './local-settings.ts'
export { basenameFromAnyPath, getDefaultSshWorktreeDirectory, safePathSegment } from './pool-location.ts'
export type { ProjectSettingsProvider } from './settings-provider.ts'
export { SshProjectSettingsProvider } from './ssh-settings.ts'
