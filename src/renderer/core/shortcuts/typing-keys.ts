import { parseHotkey } from '@tanstack/react-hotkeys'

import { PLATFORM, type Platform } from '../platform/index.ts'

/** Keys that move the cursor or change the text, also with Shift, which selects. */
const EDITING_KEY = /^(Enter|Tab|Arrow(Up|Down|Left|Right)|Home|End|PageUp|PageDown|Backspace|Delete)$/

/** Whether a hotkey types or moves the cursor where people type. There it must not run a shortcut. */
export function isTypingKey(hotkey: string, platform: Platform = PLATFORM): boolean {
  const { key, ctrl, meta, alt, shift } = parseHotkey(hotkey)
  if (ctrl || meta) return false
  // A key without a name is a character that is given by its position, such as "[Slash]".
  const isCharacter = key === undefined || key === 'Space' || key.length === 1
  // With Option, Macs type other characters.
  if (isCharacter) return !alt || platform === 'darwin'
  return !alt && EDITING_KEY.test(key) && !(shift && key === 'Enter')
}
