export { KeyboardBindings } from './keyboard-bindings.tsx'
export { useAppSettingsKey, type AppSetting } from './use-app-settings-key.ts'
