import { expect, test } from 'vitest'

import { isInFolder, isSameFolder } from './index.ts'

test('folders are the same however a system writes their paths', () => {
  expect(isSameFolder('C:/app', 'C:\\app\\')).toBe(true)
  expect(isSameFolder('c:\\App', 'C:/app')).toBe(true)
  expect(isSameFolder('/srv/App', '/srv/app')).toBe(false)
  expect(isSameFolder('/app', 'C:\\app')).toBe(false)
})

test('a path is inside a folder only as a whole name', () => {
  expect(isInFolder('C:/App/src', 'c:\\app')).toBe(true)
  expect(isInFolder('/srv/app/..x', '/srv/app')).toBe(true)
  const outside = [
    ['C:\\app2', 'C:/app'],
    ['D:\\app\\src', 'C:\\app'],
    ['/srv', '/srv/app'],
    ['/srv/a\\b', '/srv/a'],
    ['remote:box', '/'],
  ] as const
  for (const [path, folder] of outside) expect(isInFolder(path, folder), path).toBe(false)
})
