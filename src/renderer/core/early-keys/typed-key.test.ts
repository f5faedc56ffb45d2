import { expect, test } from 'vitest'

import { readTypedKey } from './index.ts'

test.each([
  { keys: 'Enter', typed: '\r' },
  { keys: 'Ctrl+c' },
  { keys: 'Alt+f' },
  // "@" on German keyboards.
  { keys: 'Ctrl+Alt+AltGr+@', typed: '@' },
  { keys: 'Alt+@', platform: 'darwin' as const, typed: '@' },
])('$keys types $typed', ({ keys, platform, typed }) => {
  const held = keys.split('+')
  const [ctrlKey, altKey] = ['Ctrl', 'Alt'].map(name => held.includes(name))
  const event = new KeyboardEvent('keydown', { key: held.at(-1), ctrlKey, altKey })
  event.getModifierState = name => name === 'AltGraph' && held.includes('AltGr')
  expect(readTypedKey(event, platform ?? 'linux')).toBe(typed)
})
