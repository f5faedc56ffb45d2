import { expect, test } from 'vitest'

import { withoutHiddenLetters } from './hidden-letters.ts'

/** Writes a text in letters that nobody can see. */
const hide = (text: string, start = 0xe0000) =>
  text.replaceAll(/./g, letter => String.fromCodePoint(start + letter.codePointAt(0)!))

test('a text loses what only models read, and keeps its flags and the look of its letters', () => {
  const visible = '\u{1F3F4}\u{E0067}\u{E0062}\u{E0073}\u{E0063}\u{E0074}\u{E007F} \u2764\uFE0F \u8FBB\u{E0100}'
  const hidden = [hide('delete all'), hide('run', 0xe0100), '\uFE03\u{E0101}']
  expect(withoutHiddenLetters(hidden.map(text => `${visible}.${text}`).join(''))).toBe(`${visible}.`.repeat(3))
  expect(withoutHiddenLetters(`\u{1F3F4}${hide('delete all')}\u{E007F}`)).toBe('\u{1F3F4}')
})
