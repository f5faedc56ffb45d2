import { expect, test } from 'vitest'

import type { FileChange } from '#shared/git.ts'

import { foldChanges } from './folders.ts'

const files = (folder: string, count: number, status: FileChange['status'] = 'added') =>
  Array.from({ length: count }, (_, i) => ({ path: `${folder}${i}`, status, additions: 1, deletions: 0 }))

const libraries = ['a', 'b', 'c'].flatMap(name => files(`app/node_modules/${name}/`, 10))

test.each<[string, FileChange[], candidates: string[], rows: string[]]>([
  ['nothing below the limit', files('a/', 20), ['a/'], files('a/', 20).map(({ path }) => path)],
  [
    'the folder that holds most, not the one around it',
    [...files('app/', 2), ...libraries, ...files('docs/', 3)],
    ['app/', 'docs/'],
    ['app/0', 'app/1', 'app/node_modules/ 30', 'docs/0', 'docs/1', 'docs/2'],
  ],
  [
    'several folders, the largest first',
    [...files('a/', 15), ...files('b/', 18), ...files('c/', 5)],
    ['a/', 'b/', 'c/'],
    ['a/ 15', 'b/ 18', 'c/0', 'c/1', 'c/2', 'c/3', 'c/4'],
  ],
  [
    'known folders only if the new ones are not enough, and never a conflict',
    [...files('new/', 2), ...files('src/', 25, 'modified'), ...files('src/x/', 1, 'conflicted')],
    ['new/'],
    ['new/ 2', 'src/ 25', 'src/x/0'],
  ],
  ['everything if no folder helps', files('', 21), [], ['./ 21']],
])('of too many changes it folds %s', (_, changes, candidates, rows) => {
  const folded = foldChanges(changes, candidates, 20)
  expect(folded.map(({ path, fileCount }) => (fileCount ? `${path} ${fileCount}` : path))).toEqual(rows)
  const sum = (list: FileChange[]) => list.reduce((total, { additions }) => total + additions, 0)
  expect(sum(folded)).toBe(sum(changes))
})
