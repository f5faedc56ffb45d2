import { matchesKeyboardEvent, type HotkeyChord } from '@tanstack/react-hotkeys'

import { APP_SHORTCUTS, SHORTCUT_KEYS, type ShortcutKey } from '#shared/shortcuts.ts'

import { getEffectiveHotkey, type KeyboardBindings } from './bindings.ts'

const isPressed = (event: KeyboardEvent, hotkey: string) => matchesKeyboardEvent(event, hotkey as HotkeyChord)

/** With Shift, the recorder names digits by their position, as in "Mod+Shift+[Digit1]". The defaults have only the digit. */
export function nameRecordedKey(recorded: string): string {
  return recorded.replace(/\[Digit(\d)\]$/, '$1')
}

/**
 * Returns another shortcut of the settings that the same press would run. Texts can't be compared for this, since the
 * order of their modifiers varies.
 */
export function findConflict(
  event: KeyboardEvent,
  recordedFor: ShortcutKey,
  bindings: KeyboardBindings | undefined,
): ShortcutKey | undefined {
  return SHORTCUT_KEYS.find(key => {
    const { hideFromSettings, terminalHotkey } = APP_SHORTCUTS[key]
    const hotkey = getEffectiveHotkey(key, bindings)
    if (key === recordedFor || hideFromSettings || hotkey === null) return false
    return isPressed(event, hotkey) || (terminalHotkey !== undefined && isPressed(event, terminalHotkey))
  })
}
