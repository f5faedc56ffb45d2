import { expect, test } from 'vitest'

import { linkedPath, spellingsOf } from './linked-files.ts'

test.each([
  ['img/a.png', 'docs/img/a.png'],
  ['./b.md#part', 'docs/b.md'],
  ['../logo.png', 'logo.png'],
  ['/top.md', 'top.md'],
  ['../../secret', undefined],
])('in docs/guide.md, %s links to %s', (link, path) => expect(linkedPath('docs/guide.md', link)).toBe(path))

test('a linked name is tried as written, then decoded', () => {
  expect(spellingsOf('a%20b.png')).toEqual(['a%20b.png', 'a b.png'])
  expect(spellingsOf('100%.png')).toEqual(['100%.png'])
})
