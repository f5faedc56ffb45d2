export {
  APP_SHORTCUTS,
  defineShortcuts,
  getEffectiveHotkey,
  getHotkeyRegistration,
  type KeyboardBindings,
  type ShortcutDefinition,
  type ShortcutKey,
} from './app-shortcuts.ts'
export { formatHotkey, hotkeyCaps } from './display.ts'
export { KeyboardBindingsContext, useAriaShortcut, useEffectiveHotkey, useShortcut } from './use-shortcut.ts'
