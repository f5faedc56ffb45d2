import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { afterAll, expect, test } from 'vitest'

import { LocalWorktreeHost } from './local-worktree-host.ts'

const base = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-host-')))
afterAll(() => rmSync(base, { recursive: true }))

const root = join(base, 'root')
const outside = join(base, 'outside')
for (const folder of [root, outside]) mkdirSync(folder)
writeFileSync(join(root, 'file'), 'inside')
writeFileSync(join(outside, 'file'), 'outside')
symlinkSync(outside, join(root, 'link'))
symlinkSync(join(outside, 'missing'), join(root, 'broken'))

test('nothing can be read or written outside the roots', async () => {
  const host = await LocalWorktreeHost.create({ allowedRoots: [root] })
  const refused = { name: 'FileSystemError', code: 'PATH_ESCAPE' }
  const copy = (name: string, to: string) => host.copyFilesAbsolute([name], { from: root, to })
  for (const path of [join(outside, 'file'), join(root, '../outside/file'), join(root, 'link/file')]) {
    await expect(host.existsAbsolute(path)).rejects.toMatchObject({
      ...refused,
      message: `Path outside allowed roots: ${path}`,
    })
    await expect(copy('file', dirname(path))).rejects.toMatchObject({ errors: [refused] })
    await expect(host.mkdirAbsolute(`${path}/new/folder`)).rejects.toThrow()
    expect(await host.removeAbsolute(path, { recursive: true })).toMatchObject({ success: false })
  }
  await expect(copy('broken', root)).rejects.toMatchObject({ errors: [refused] })
  await expect(host.existsAbsolute('file')).rejects.toThrow('Expected absolute path: file')
  expect(readFileSync(join(outside, 'file'), 'utf8')).toBe('outside')
  expect(existsSync(join(outside, 'missing'))).toBe(false)
})

test('a link is removed but not its target, a root is never removed, and a missing path is reported', async () => {
  const host = await LocalWorktreeHost.create({ allowedRoots: [root] })
  expect(await host.removeAbsolute(join(root, 'link'), { recursive: true })).toEqual({ success: true })
  expect(existsSync(join(outside, 'file'))).toBe(true)
  expect(await host.removeAbsolute(root, { recursive: true })).toMatchObject({ success: false })
  expect(await host.removeAbsolute(join(root, 'nothing'))).toMatchObject({ success: false })
  expect(await host.existsAbsolute(join(root, 'nothing/at/all'))).toBe(false)
  expect(await host.statAbsolute(join(root, 'nothing'))).toBeUndefined()
  await expect(LocalWorktreeHost.create({ allowedRoots: [] })).rejects.toThrow('At least one allowed root is required')
  await expect(LocalWorktreeHost.create({ allowedRoots: [join(root, 'nothing')] })).rejects.toThrow('ENOENT')
})

test('concurrent writes to one new file are all kept', async () => {
  const host = await LocalWorktreeHost.create({ allowedRoots: [root] })
  for (let round = 0; round < 20; round++) {
    const file = join(root, 'lists', `${round}`)
    const lines = Array.from({ length: 50 }, (_, index) => `${index}`)
    const writing: Promise<void>[] = []
    for (const line of lines) {
      writing.push(host.addLinesAbsolute(file, [line]))
      await new Promise(setImmediate)
    }
    await Promise.all(writing)
    const written = readFileSync(file, 'utf8').split('\n').filter(Boolean)
    expect(written.toSorted()).toEqual(lines.toSorted())
  }
})
