import { expect, test } from 'vitest'

import { findDrives } from './list-folders.ts'

test('only Windows has drives', () => {
  const exists = (path: string) => ['C:\\', 'E:\\'].includes(path)
  expect(findDrives('win32', exists)).toEqual(['C:\\', 'E:\\'])
  expect(findDrives('darwin', exists)).toEqual([])
})
