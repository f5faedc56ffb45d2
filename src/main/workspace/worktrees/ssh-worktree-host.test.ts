import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import { hasBusyBox, makeSmallSystem } from '../../../../tests/support/small-system.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { LocalWorktreeHost } from './local-worktree-host.ts'
import { SshWorktreeHost } from './ssh-worktree-host.ts'

let root: string
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-worktree-hosts-')))
  return () => {
    vi.unstubAllEnvs()
    rmSync(root, { recursive: true })
  }
})

// The scripts for SSH hosts run here, once with the tools of a small system.
const hosts = ['this machine', 'an SSH host', ...(hasBusyBox ? ['a small SSH host'] : [])]

test.each(hosts)('%s finds working copies behind links, and adds only missing lines to a list', async kind => {
  const [folder, tools] = [join(root, `$(touch x) 'a" b`), join(root, 'bin')]
  mkdirSync(folder)
  const host =
    kind === 'this machine'
      ? await LocalWorktreeHost.create({ allowedRoots: [root] })
      : new SshWorktreeHost(new LocalFileSystem('/'), new LocalExecutionContext(), 'box')
  if (kind === 'a small SSH host') vi.stubEnv('PATH', makeSmallSystem(tools))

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
