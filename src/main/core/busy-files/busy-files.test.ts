import { expect, test, vi } from 'vitest'

import { whenFree } from './index.ts'

const failure = (code: string) => Object.assign(new Error(code), { code })

test.each([
  ['win32', 'EPERM', 3],
  ['win32', 'ENOENT', 1],
  ['linux', 'EPERM', 1],
] as const)('on %s, what fails with %s is tried %i times', async (platform, code, tries) => {
  const work = vi
    .fn(() => 'renamed')
    .mockImplementationOnce(() => {
      throw failure(code)
    })
  work.mockImplementationOnce(() => {
    throw failure(code)
  })
  const result = await whenFree(work, { platform }).catch(String)
  expect([result, work.mock.calls.length]).toEqual([tries === 3 ? 'renamed' : `Error: ${code}`, tries])
})

test('a file that stays busy fails the call', async () => {
  const work = () => Promise.reject(failure('EBUSY'))
  await expect(whenFree(work, { platform: 'win32', patienceMs: 0 })).rejects.toThrow('EBUSY')
})
