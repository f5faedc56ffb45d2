import { matchesKeyboardEvent, parseHotkey, type HotkeyChord } from '@tanstack/react-hotkeys'

import { APP_SHORTCUTS, SHORTCUT_KEYS, type ShortcutKey } from '#shared/shortcuts.ts'

import { getEffectiveHotkey, type KeyboardBindings } from './bindings.ts'
import { isTypingKey } from './typing-keys.ts'

/** What Ctrl or Cmd does with these letters wherever people type. */
const EDITING: Record<string, string> = { A: 'Select All', C: 'Copy', V: 'Paste', X: 'Cut', Y: 'Redo', Z: 'Undo' }

const isPressed = (event: KeyboardEvent, hotkey: string) => matchesKeyboardEvent(event, hotkey as HotkeyChord)

/** With Shift, the recorder names digits by their position, as in "Mod+Shift+[Digit1]". The defaults have only the digit. */
export function nameRecordedKey(recorded: string): string {
  return recorded.replace(/\[Digit(\d)\]$/, '$1')
}

function findEditing(hotkey: string): string | undefined {
  const { key = '', ctrl, meta, alt, shift } = parseHotkey(hotkey)
  return ctrl !== meta && !alt && !shift ? EDITING[key.toUpperCase()] : undefined
}

/**
 * Returns what else a recorded key does: it types, edits text or runs another shortcut of the settings. The other
 * shortcuts are compared with the event and not with the text, in which the order of the modifiers varies.
 */
export function findConflict(
  { hotkey, event }: { hotkey: string; event: KeyboardEvent },
  recordedFor: ShortcutKey,
  bindings: KeyboardBindings | undefined,
): string | undefined {
  if (isTypingKey(hotkey)) return 'typing'
  const other = SHORTCUT_KEYS.find(key => {
    const { hideFromSettings, terminalHotkey } = APP_SHORTCUTS[key]
    const current = getEffectiveHotkey(key, bindings)
    if (key === recordedFor || hideFromSettings || current === null) return false
    return isPressed(event, current) || (terminalHotkey !== undefined && isPressed(event, terminalHotkey))
  })
  const name = findEditing(hotkey) ?? (other && APP_SHORTCUTS[other].label)
  return name && `"${name}"`
}
