/*
 * Runs the same two tests against the local worktree host and the SSH one. The SSH host gets a
 * file system and an execution context of this machine, so no connection is needed. Each test
 * calls `open` for its host and a source folder inside a temporary root that is new for every
 * test, then compares the results with what `node:fs` reads from the disk.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import { hasBusyBox, makeSmallSystem } from '../../../../tests/support/small-system.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { LocalWorktreeHost } from './local-worktree-host.ts'
import { SshWorktreeHost } from './ssh-worktree-host.ts'

let root: string
// The root is resolved because `workingCopiesIn` returns paths without links, and the system's
// temporary folder may itself be behind one. Vitest runs the returned function after each test,
// which also restores `PATH`.
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-worktree-hosts-')))
  return () => {
    vi.unstubAllEnvs()
    rmSync(root, { recursive: true })
  }
})

// The scripts for SSH hosts run here, once with the tools of a small system.
const hosts = ['this machine', 'an SSH host', ...(hasBusyBox ? ['a small SSH host'] : [])]

/**
 * The folder's name holds a space, both kinds of quotes and a command substitution, so a script
 * that quotes a path wrongly fails here. `PATH` is replaced before the host exists, so that its
 * commands find only the small system's tools.
 */
async function open(kind: string) {
  if (kind === 'a small SSH host') vi.stubEnv('PATH', makeSmallSystem(join(root, 'bin')))
  const folder = join(root, `$(touch x) 'a" b`)
  mkdirSync(folder)
  if (kind === 'this machine') return { folder, host: await LocalWorktreeHost.create({ allowedRoots: [root] }) }
  return { folder, host: new SshWorktreeHost(new LocalFileSystem('/'), new LocalExecutionContext(), 'box') }
}

test.each(hosts)('%s finds working copies behind links, and adds only missing lines to a list', async kind => {
  const { folder, host } = await open(kind)
  mkdirSync(join(folder, 'tolvan/fix/.git'), { recursive: true })
  symlinkSync(folder, join(root, 'link'))
  expect(await host.workingCopiesIn(join(root, 'link'))).toEqual([join(folder, 'tolvan/fix')])
  expect(await host.workingCopiesIn(join(root, 'missing'))).toEqual([])

  const list = join(folder, 'new/list')
  await host.addLinesAbsolute(list, ['a b', '/é*/'])
  await host.addLinesAbsolute(list, ['a', '/é*/', `$(touch x) 'a"`, '-e'])
  expect(readFileSync(list, 'utf8')).toBe(`a b\n/é*/\na\n$(touch x) 'a"\n-e\n`)
  writeFileSync(list, 'a b\n\n# by hand')
  await host.addLinesAbsolute(list, ['a b'])
  await host.addLinesAbsolute(list, ['c', 'a b'])
  expect(readFileSync(list, 'utf8')).toBe('a b\n\n# by hand\nc\n')
})

// Two of the five names must fail: `taken` is a folder at the target, and `gone` was never
// written. `last` comes after both, so its copy proves that a failure does not stop the rest. The
// error has to name both, possibly on separate lines, hence the `s` flag.
test.each(hosts)('%s copies all files that it can, and says which ones it can not', async kind => {
  const { folder, host } = await open(kind)
  const [from, to] = [join(folder, 'from'), join(folder, 'to')]
  mkdirSync(join(from, 'sub/deep'), { recursive: true })
  mkdirSync(join(to, 'taken'), { recursive: true })
  const names = ['-n', 'taken', 'gone', 'sub/deep/$(touch x)', 'last']
  for (const name of names) if (name !== 'gone') writeFileSync(join(from, name), name)
  await expect(host.copyFilesAbsolute(names, { from, to })).rejects.toThrow(/taken.*gone/s)
  const copied = readdirSync(to, { recursive: true, encoding: 'utf8' }).toSorted()
  expect(copied).toEqual(['-n', 'last', 'sub', 'sub/deep', 'sub/deep/$(touch x)', 'taken'])
  expect(readFileSync(join(to, 'sub/deep/$(touch x)'), 'utf8')).toBe('sub/deep/$(touch x)')
})
