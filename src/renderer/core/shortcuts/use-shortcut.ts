import { formatHotkey, getHotkeyManager, parseHotkey, type RegisterableHotkey } from '@tanstack/react-hotkeys'
import { createContext, use, useCallback, useEffectEvent, useLayoutEffect, useSyncExternalStore } from 'react'

import { APP_SHORTCUTS, type ShortcutKey } from '#shared/shortcuts.ts'

import { getEffectiveHotkey, type KeyboardBindings } from './bindings.ts'
import { getTerminalHotkey, isTakenWithShift, isTerminalFocused, onFocusMoved } from './terminal-keys.ts'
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

declare module '@tanstack/hotkeys' {
  interface HotkeyMeta {
    /** Set if another shortcut has the same key with Shift. */
    isTakenWithShift?: boolean
  }
}

/**
 * Registers a hotkey before the window is drawn. `useHotkey` does it a moment later, and so ignores whoever presses the
 * keys of a button as soon as it is enabled.
 */
function useHotkeyAtOnce(
  hotkey: string | null,
  run: (event: KeyboardEvent) => void,
  conflictBehavior: 'warn' | 'allow' = 'warn',
): void {
  const runLatest = useEffectEvent(run)
  const bindings = use(KeyboardBindingsContext)
  const isTaken = hotkey !== null && isTakenWithShift(hotkey, bindings)
  useLayoutEffect(() => {
    if (hotkey === null) return undefined
    const options = {
      ignoreInputs: isTypingKey(hotkey),
      conflictBehavior,
      afterDelegatedHandlers: true,
      meta: { isTakenWithShift: isTaken },
    }
    return getHotkeyManager().register(hotkey as RegisterableHotkey, event => runLatest(event), options).unregister
  }, [hotkey, conflictBehavior, isTaken])
}

/** Calls `run` when the shortcut is pressed anywhere in the window, while the component is mounted. */
export function useShortcut(
  key: ShortcutKey,
  run: (event: KeyboardEvent) => void,
  { enabled = true }: { enabled?: boolean } = {},
): void {
  const hotkey = getEffectiveHotkey(key, use(KeyboardBindingsContext))
  useHotkeyAtOnce(enabled ? hotkey : null, run, APP_SHORTCUTS[key].conflictBehavior)
}

/** Like `useShortcut`, for the second hotkey that a few shortcuts have for terminals. */
export function useTerminalHotkey(key: ShortcutKey, hotkey: string, run: () => void): void {
  const isRemoved = getEffectiveHotkey(key, use(KeyboardBindingsContext)) === null
  useHotkeyAtOnce(isRemoved ? null : hotkey, run, 'allow')
}
