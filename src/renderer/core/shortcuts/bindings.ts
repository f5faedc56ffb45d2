import { APP_SHORTCUTS, type ShortcutKey } from '#shared/shortcuts.ts'

import { PLATFORM, type Platform } from '../platform/index.ts'

/** The person's own shortcuts: a hotkey, or null for a removed shortcut. Missing keys have their default. */
export type KeyboardBindings = Partial<Record<ShortcutKey, string | null>>

export function getDefaultHotkey(key: ShortcutKey, platform: Platform = PLATFORM): string {
  const { defaultHotkey, macHotkey } = APP_SHORTCUTS[key]
  return platform === 'darwin' ? (macHotkey ?? defaultHotkey) : defaultHotkey
}

/** Returns the current hotkey, or null for a removed shortcut. `bindings` is undefined while the setting loads. */
export function getEffectiveHotkey(key: ShortcutKey, bindings: KeyboardBindings | undefined): string | null {
  const bound = bindings?.[key]
  return bound === undefined ? getDefaultHotkey(key) : bound
}
