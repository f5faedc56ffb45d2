export { KeyboardBindings } from './keyboard-bindings.tsx'
export { readAppSetting, readFirstSettings, useAppSettingsKey } from './use-app-settings-key.ts'
export { type WorkMode, useWorkMode } from './work-mode.ts'
export { useTaskSettings } from './use-task-settings.ts'
