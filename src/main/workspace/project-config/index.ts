export { LocalProjectSettingsProvider } from './local-settings.ts'
export {
  basenameFromAnyPath,
  getDefaultSshWorktreeDirectory,
  safePathSegment,
  SSH_PROJECT_STATE_DIR_NAME,
} from './pool-location.ts'
export { MAX_CONFIG_BYTES, parseSettings } from './settings-file.ts'
export type { ProjectSettingsProvider } from './settings-provider.ts'
export { SshProjectSettingsProvider } from './ssh-settings.ts'
