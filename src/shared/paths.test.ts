import { expect, test } from 'vitest'

import { basenameFromAnyPath, isSamePath, isWithin, lastName } from './paths.ts'

test("the last name of a path is found for any system, and names in a task's folder are kept whole", () => {
  const typed = ['/home/u/proj/', String.raw`C:\work\app\\`, ' /a ', '/', '']
  expect(typed.map(basenameFromAnyPath)).toEqual(['proj', 'app', 'a', '', ''])
  expect(['src/a.ts', 'a.ts', String.raw`src/a\b `].map(lastName)).toEqual(['a.ts', 'a.ts', String.raw`a\b `])
})

test('a folder does not contain a path that only begins with the same letters', () => {
  expect(['src', 'src/a.ts', 'src-old/a.ts'].map(path => isWithin(path, 'src'))).toEqual([true, true, false])
  expect(['/', '/etc'].map(path => isWithin(path, '/'))).toEqual([true, true])
})

test('typed paths name the same folder whatever their slashes, and on Windows whatever their case', () => {
  const same = [
    ['/srv/app', ' /srv/app/ '],
    [String.raw`C:\work`, 'c:/Work/'],
  ] as const
  const different = [
    ['/srv/app', '/srv/App'],
    ['/srv/app', '/srv/application'],
    [String.raw`/srv/a\b`, '/srv/a/b'],
  ] as const
  for (const [one, other] of same) expect(isSamePath(one, other), one).toBe(true)
  for (const [one, other] of different) expect(isSamePath(one, other), one).toBe(false)
})
