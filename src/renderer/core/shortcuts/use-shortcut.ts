import { formatHotkey, parseHotkey, useHotkey, type RegisterableHotkey } from '@tanstack/react-hotkeys'
import { createContext, use } from 'react'

import { APP_SHORTCUTS, type ShortcutKey } from '#shared/shortcuts.ts'

import { getEffectiveHotkey, getHotkeyRegistration, type KeyboardBindings } from './bindings.ts'

/** The person's `keyboard` setting, for the whole window. Without it, every shortcut has its default. */
export const KeyboardBindingsContext = createContext<KeyboardBindings | undefined>(undefined)

/** The binding in force, or null when the person removed it. */
export function useEffectiveHotkey(key: ShortcutKey): string | null {
  return getEffectiveHotkey(key, use(KeyboardBindingsContext))
}

/** The binding in force for `aria-keyshortcuts`, in the place of a hint that can only be seen. */
export function useAriaShortcut(key: ShortcutKey | undefined): string | undefined {
  const bindings = use(KeyboardBindingsContext)
  const hotkey = key && getEffectiveHotkey(key, bindings)
  return hotkey ? formatHotkey(parseHotkey(hotkey)) : undefined
}

/** Runs `run` on the shortcut's binding in force, anywhere in the window, as long as the caller is shown. */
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
