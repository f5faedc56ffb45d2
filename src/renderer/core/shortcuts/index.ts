export { APP_SHORTCUTS, defineShortcuts, type ShortcutDefinition, type ShortcutKey } from '#shared/shortcuts.ts'
export { getEffectiveHotkey, getHotkeyRegistration, type KeyboardBindings } from './bindings.ts'
export { formatHotkey, hotkeyCaps } from './display.ts'
export { KeyboardBindingsContext, useAriaShortcut, useEffectiveHotkey, useShortcut } from './use-shortcut.ts'
