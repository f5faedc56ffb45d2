import { detectPlatform } from '@tanstack/react-hotkeys'

import { runShortcutsOf } from '../../core/shortcuts/index.ts'

export const IS_MAC_PLATFORM = detectPlatform() === 'mac'

/** What a key does that neither the emulator nor the window's shortcuts answer. */
export type TerminalKey = 'copy' | 'paste' | 'interrupt' | { send: string }

/** Whether exactly these are pressed, such as "Ctrl+Shift+C", with the modifiers in that order. */
function isPress(event: KeyboardEvent, ...wanted: string[]): boolean {
  const held = [event.ctrlKey && 'Ctrl', event.shiftKey && 'Shift', event.altKey && 'Alt', event.metaKey && 'Meta']
  const key = event.key.length === 1 ? event.key.toUpperCase() : event.key
  return wanted.includes([...held.filter(Boolean), key].join('+'))
}

export function readTerminalKey(
  event: KeyboardEvent,
  { hasSelection = false, mapShiftEnterToCtrlJ = false, isMac = IS_MAC_PLATFORM },
): TerminalKey | undefined {
  if (hasSelection && isPress(event, 'Ctrl+Shift+C', isMac ? 'Meta+C' : 'Ctrl+C')) return 'copy'
  if (!isMac && isPress(event, 'Ctrl+Shift+V')) return 'paste'
  if (mapShiftEnterToCtrlJ && isPress(event, 'Shift+Enter')) return { send: '\n' }
  if (isPress(event, 'Escape', 'Shift+Escape')) return 'interrupt'
  if (!isMac) return undefined
  if (isPress(event, 'Meta+Backspace')) return { send: '\u0015' }
  if (isPress(event, 'Meta+ArrowLeft')) return { send: '\u0001' }
  return isPress(event, 'Meta+ArrowRight') ? { send: '\u0005' } : undefined
}

/** Control characters, which programs know by these keys. */
const CONTROL_KEY = /^[a-z[\\\]^_]$/i

/**
 * Runs the window's shortcut of a key that is pressed in a terminal, and tells whether there was one. Ctrl with a letter
 * belongs to the program; the window's shortcut of that key is reached by holding Shift too, where that is free.
 */
export function runWindowShortcut(event: KeyboardEvent): boolean {
  const { key, ctrlKey, shiftKey, altKey, metaKey } = event
  if (!ctrlKey && !altKey && !metaKey) return false
  const isCtrlAlone = ctrlKey && !altKey && !metaKey
  const isShifted = shiftKey && /^[a-z]$/i.test(key)
  if (isCtrlAlone && !isShifted && CONTROL_KEY.test(key)) return false
  return runShortcutsOf(event) || (isCtrlAlone && isShifted && runShortcutsOf(event, { isShiftAdded: true }))
}
