export { KeyboardBindings } from './keyboard-bindings.tsx'
export { readFirstSettings, useAppSettingsKey, type AppSetting } from './use-app-settings-key.ts'
