import { homedir } from 'node:os'

import { expect, test } from 'vitest'

import { findDrives, listFolders } from './list-folders.ts'

test('only Windows has drives', () => {
  const exists = (path: string) => ['C:\\', 'E:\\'].includes(path)
  expect(findDrives('win32', exists)).toEqual(['C:\\', 'E:\\'])
  expect(findDrives('darwin', exists)).toEqual([])
})

test('a tilde stands for the home folder', async () => {
  const paths = await Promise.all(['', '~', '~/'].map(async place => (await listFolders(place)).path))
  expect(paths).toEqual([homedir(), homedir(), homedir()])
  await expect(listFolders('~nobody')).rejects.toThrow('ENOENT')
})
