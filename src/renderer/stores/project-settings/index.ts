export { ProjectSettingsStore } from './project-settings-store.ts'
