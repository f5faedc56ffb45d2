import { getHotkeyManager, matchesKeyboardEvent } from '@tanstack/react-hotkeys'

/**
 * Runs what the window has bound to a key, before anybody else hears of it, and tells whether there was anything. With
 * `isShiftAdded`, this is what is bound to the same key without Shift.
 */
export function runShortcutsOf(event: KeyboardEvent, { isShiftAdded = false } = {}): boolean {
  const matching = [...getHotkeyManager().registrations.state.values()]
    .filter(each => each.kind === 'chord')
    .filter(({ options, parsedChord: chord }) => {
      if (options.enabled === false || (isShiftAdded && chord.shift)) return false
      return matchesKeyboardEvent(event, isShiftAdded ? { ...chord, shift: true } : chord)
    })
  for (const { options, callback, ...chord } of matching) {
    if (options.preventDefault) event.preventDefault()
    callback(event, chord)
  }
  return matching.length > 0
}
