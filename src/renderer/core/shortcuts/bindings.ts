import { APP_SHORTCUTS, type ShortcutKey } from '#shared/shortcuts.ts'

/** What the person has bound: a hotkey, or null for a shortcut that was removed. Missing keys have their default. */
export type KeyboardBindings = Partial<Record<ShortcutKey, string | null>>

/** The binding in force. `bindings` is absent while the setting loads. */
export function getEffectiveHotkey(key: ShortcutKey, bindings: KeyboardBindings | undefined): string | null {
  const bound = bindings?.[key]
  return bound === undefined ? APP_SHORTCUTS[key].defaultHotkey : bound
}

/** The text to register: a removed shortcut keeps its default, and is registered as disabled. */
export function getHotkeyRegistration(key: ShortcutKey, bindings: KeyboardBindings | undefined): string {
  return getEffectiveHotkey(key, bindings) ?? APP_SHORTCUTS[key].defaultHotkey
}
