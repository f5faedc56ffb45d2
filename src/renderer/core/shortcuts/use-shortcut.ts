import { formatHotkey, parseHotkey, useHotkey, type RegisterableHotkey } from '@tanstack/react-hotkeys'
import { createContext, use, useCallback, useSyncExternalStore } from 'react'

import { APP_SHORTCUTS, type ShortcutKey } from '#shared/shortcuts.ts'

import { getEffectiveHotkey, getHotkeyRegistration, type KeyboardBindings } from './bindings.ts'
import { getTerminalHotkey, isTerminalFocused, onFocusMoved } from './terminal-keys.ts'
import { isTypingKey } from './typing-keys.ts'

/** The person's `keyboard` setting. Outside a provider, all shortcuts have their defaults. */
export const KeyboardBindingsContext = createContext<KeyboardBindings | undefined>(undefined)

/** Returns a function that tells the hotkey which runs a shortcut where the focus is now, or null if there is none. */
export function useHotkeys(): (key: ShortcutKey) => string | null {
  const bindings = use(KeyboardBindingsContext)
  const isInTerminal = useSyncExternalStore(onFocusMoved, isTerminalFocused)
  return useCallback(
    key => (isInTerminal ? getTerminalHotkey(key, bindings) : getEffectiveHotkey(key, bindings)),
    [bindings, isInTerminal],
  )
}

/**
 * Returns the current hotkey in the format of `aria-keyshortcuts`, for controls whose shortcut is only shown visually.
 */
export function useAriaShortcut(key: ShortcutKey | undefined): string | undefined {
  const getHotkey = useHotkeys()
  const hotkey = key && getHotkey(key)
  return hotkey ? formatHotkey(parseHotkey(hotkey)) : undefined
}

/** Calls `run` when the shortcut is pressed anywhere in the window, while the component is mounted. */
export function useShortcut(
  key: ShortcutKey,
  run: (event: KeyboardEvent) => void,
  { enabled = true }: { enabled?: boolean } = {},
): void {
  const bindings = use(KeyboardBindingsContext)
  const hotkey = getHotkeyRegistration(key, bindings)
  useHotkey(hotkey as RegisterableHotkey, run, {
    enabled: enabled && getEffectiveHotkey(key, bindings) !== null,
    ignoreInputs: isTypingKey(hotkey),
    conflictBehavior: APP_SHORTCUTS[key].conflictBehavior ?? 'warn',
  })
}

/** Like `useShortcut`, for the second hotkey that a few shortcuts have for terminals. */
export function useTerminalHotkey(key: ShortcutKey, hotkey: string, run: () => void): void {
  const isRemoved = getEffectiveHotkey(key, use(KeyboardBindingsContext)) === null
  useHotkey(hotkey as RegisterableHotkey, run, { enabled: !isRemoved, conflictBehavior: 'allow' })
}
