import { expect, test } from 'vitest'

import { remoteRef } from '#shared/git.ts'

import { buildMonacoModelPath, getFileKind, toDiskUri, toGitUri, workspaceModelRoot } from './index.ts'

test.each([
  ['src/a b.txt', 'src/a%20b.txt'],
  ['lib\\run.sh', 'lib%5Crun.sh'],
  ['/lib//util.c', 'lib/util.c'],
])('a path has one URI for each version, however %s is written', (path, encoded) => {
  const uri = buildMonacoModelPath(workspaceModelRoot('w1'), path)
  expect(uri).toBe(`file:///workspace%3Aw1/${encoded}`)
  expect(buildMonacoModelPath('workspace:w1/', path)).toBe(uri)
  expect(toDiskUri(uri)).toBe(`disk:///workspace%3Aw1/${encoded}`)
  expect(toGitUri(uri, { kind: 'staged' })).toBe(`git:///STAGED/workspace%3Aw1/${encoded}`)
  expect(toGitUri(uri, remoteRef('origin', 'main'))).toBe(`git:///origin%2Fmain/workspace%3Aw1/${encoded}`)
})

test('the last extension decides the type of a file', () => {
  const kinds = ['Photo.PNG', 'a.tar.gz', '.gitignore', 'LICENSE', 'a.b/c', 'x.mdx', 'tsconfig.jsonc'].map(getFileKind)
  expect(kinds).toEqual(['image', 'binary', 'text', 'text', 'text', 'markdown', 'json'])
})
