export { KeyboardBindings } from './keyboard-bindings.tsx'
export { readAppSetting, readFirstSettings, useAppSettingsKey, type AppSetting } from './use-app-settings-key.ts'
