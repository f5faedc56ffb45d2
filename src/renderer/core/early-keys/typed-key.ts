import { PLATFORM, type Platform } from '../platform/index.ts'

const BACKSPACE = '\u007F'
const KEYS: Partial<Record<string, string>> = { Enter: '\r', Tab: '\t', Backspace: BACKSPACE }

/** Returns what a terminal would send for a key that types or edits text, and undefined for all others. */
export function readTypedKey(event: KeyboardEvent, platform: Platform = PLATFORM): string | undefined {
  const { key, ctrlKey, altKey, metaKey, isComposing } = event
  // Many keyboards type "@" or "{" with AltGr, which is Ctrl and Alt on Windows, or with Option on a Mac.
  const isThirdLevel = event.getModifierState('AltGraph') || (platform === 'darwin' && altKey && !ctrlKey && !metaKey)
  if (isComposing || (!isThirdLevel && (ctrlKey || altKey || metaKey))) return undefined
  return key.length === 1 ? key : KEYS[key]
}

/** Adds what was typed to a text that waits for its place. */
export function addTyped(before: string, typed: string): string {
  return typed === BACKSPACE ? before.slice(0, -1) : before + typed
}
