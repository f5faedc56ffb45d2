import { expect, test } from 'vitest'

import { basenameFromAnyPath, isWithin, lastName } from './paths.ts'

test("the last name of a path is found as any system writes it, and a task's own files keep their whole name", () => {
  const typed = ['/home/u/proj/', String.raw`C:\work\app\\`, ' /a ', '/', '']
  expect(typed.map(basenameFromAnyPath)).toEqual(['proj', 'app', 'a', '', ''])
  expect(['src/a.ts', 'a.ts', String.raw`src/a\b `].map(lastName)).toEqual(['a.ts', 'a.ts', String.raw`a\b `])
})

test("a folder of which another one's name begins with the same letters does not hold it", () => {
  expect(['src', 'src/a.ts', 'src-old/a.ts'].map(path => isWithin(path, 'src'))).toEqual([true, true, false])
  expect(['/', '/etc'].map(path => isWithin(path, '/'))).toEqual([true, true])
})
