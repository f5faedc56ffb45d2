import { expect, test } from 'vitest'

import { parseChanges } from './changes.ts'
import { StatusParser } from './status.ts'

test('a status is read correctly wherever its output is split', () => {
  const text = 'R  new name.txt\0old.txt\0 M für.md\0?? nested/\0?? a\0'
  const whole = [
    { x: 'R', y: ' ', path: 'new name.txt', rename: 'old.txt' },
    { x: ' ', y: 'M', path: 'für.md' },
    { x: '?', y: '?', path: 'a' },
  ]
  for (let cut = 0; cut <= text.length; cut++) {
    const parser = new StatusParser()
    parser.update(text.slice(0, cut))
    parser.update(text.slice(cut))
    expect([parser.status, parser.ownRepositories]).toEqual([whole, ['nested']])
  }
})

test('renamed and conflicting files are listed once, with their counts', () => {
  const raw = ':100644 100644 1 2 R090\0old\0new\0:000000 000000 0 0 U\0both\0:100644 100644 1 0 M\0both\0'
  expect(parseChanges(`${raw}3\t1\t\0old\0new\x000\t0\tboth\x004\t-\tboth\0`)).toEqual([
    { path: 'new', oldPath: 'old', status: 'renamed', additions: 3, deletions: 1 },
    { path: 'both', status: 'conflicted', additions: 4, deletions: 0 },
  ])
  expect(parseChanges('')).toEqual([])
})
