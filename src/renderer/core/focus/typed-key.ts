const KEYS: Partial<Record<string, string>> = { Enter: '\r', Tab: '\t', Backspace: '\x7F' }

/** Returns what a terminal would send for a key that types or edits text, and undefined for all others. */
export function readTypedKey({ key, ctrlKey, altKey, metaKey, isComposing }: KeyboardEvent): string | undefined {
  if (ctrlKey || altKey || metaKey || isComposing) return undefined
  return key.length === 1 ? key : KEYS[key]
}
