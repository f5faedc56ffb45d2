export { KeyboardBindings } from './keyboard-bindings.tsx'
export { type AppSetting, readAppSetting, readFirstSettings, useAppSettingsKey } from './use-app-settings-key.ts'
export { type WorkMode, useWorkMode } from './work-mode.ts'
