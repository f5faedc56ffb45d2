import { formatHotkey, parseHotkey, useHotkey, type RegisterableHotkey } from '@tanstack/react-hotkeys'
import { createContext, use } from 'react'

import { APP_SHORTCUTS, type ShortcutKey } from '#shared/shortcuts.ts'

import { getEffectiveHotkey, getHotkeyRegistration, type KeyboardBindings } from './bindings.ts'

/** The person's `keyboard` setting. Outside a provider, all shortcuts have their defaults. */
export const KeyboardBindingsContext = createContext<KeyboardBindings | undefined>(undefined)

/** Returns the current hotkey, or null when the person has removed the shortcut. */
export function useEffectiveHotkey(key: ShortcutKey): string | null {
  return getEffectiveHotkey(key, use(KeyboardBindingsContext))
}

/**
 * Returns the current hotkey in the format of `aria-keyshortcuts`, for controls whose shortcut is only shown visually.
 */
export function useAriaShortcut(key: ShortcutKey | undefined): string | undefined {
  const bindings = use(KeyboardBindingsContext)
  const hotkey = key && getEffectiveHotkey(key, bindings)
  return hotkey ? formatHotkey(parseHotkey(hotkey)) : undefined
}

/** Calls `run` when the shortcut is pressed anywhere in the window, while the component is mounted. */
export function useShortcut(
  key: ShortcutKey,
  run: (event: KeyboardEvent) => void,
  { enabled = true }: { enabled?: boolean } = {},
): void {
  const bindings = use(KeyboardBindingsContext)
  useHotkey(getHotkeyRegistration(key, bindings) as RegisterableHotkey, run, {
    enabled: enabled && getEffectiveHotkey(key, bindings) !== null,
    conflictBehavior: APP_SHORTCUTS[key].conflictBehavior ?? 'warn',
  })
}
