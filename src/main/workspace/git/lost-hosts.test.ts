import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test } from 'vitest'

import { openRepository } from '../../../../tests/support/repositories.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { waitFor } from '../../../../tests/support/wait-for.ts'
import { SshExecutionContext } from '../../host/exec/index.ts'
import { SshFileSystem } from '../../host/fs/index.ts'
import type { SshClientProxy } from '../../host/ssh/index.ts'
import { connectTestHost } from '../../host/ssh/testing.ts'
import { commit, softReset } from './commits.ts'
import { GitService } from './git-service.ts'
import { createGitRunner, type GitRunner } from './runner.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-lost-hosts-'))
let sshd: Sshd
let host: SshClientProxy
beforeAll(async () => {
  sshd = await startSshd()
  host = await connectTestHost(sshd)
})
afterAll(async () => {
  await sshd.close()
  rmSync(folder, { recursive: true })
})

test.for<{
  name: string
  hook: string
  when?: string
  change: (git: GitRunner, service: GitService) => Promise<unknown>
  head: string
  result: unknown
}>([
  {
    name: 'a commit was made',
    hook: 'post-commit',
    change: git => commit(git, 'mine\n\nwith a reason'),
    head: 'mine',
    result: { success: true, data: { hash: expect.stringMatching(/^[\da-f]{40}$/) } },
  },
  {
    name: 'a commit was not made yet',
    hook: 'pre-commit',
    change: git => commit(git, 'mine'),
    head: 'ours too',
    result: { error: { type: 'error', message: expect.stringContaining('has not done this so far') } },
  },
  {
    name: 'the last commit was undone',
    hook: 'reference-transaction',
    when: '[ "$1" = committed ] && grep -q " HEAD$" || exit 0; ',
    change: git => softReset(git),
    head: 'ours',
    result: { success: true, data: { subject: 'ours too', body: '' } },
  },
  {
    name: 'a push had not arrived yet',
    hook: 'pre-push',
    // Only the first push is held up.
    when: '[ ! -e .git/reached ] || exit 0; ',
    change: (_, git) => git.push(),
    head: 'ours too',
    result: { success: true },
  },
])(
  'a host that is lost when $name tells so once it is back',
  async ({ name, hook, when = '', change, head, result }) => {
    const repository = openRepository('apart from its remote', mkdtempSync(join(folder, 'new-')))
    repository.git('switch', '-q', '-c', 'new')
    repository.write({ new: name })
    repository.git('add', 'new')
    const reached = join(repository.path, '.git/reached')
    repository.hook(hook, `${when}touch '${reached}'; sleep 600`)
    const ctx = new SshExecutionContext(host, { root: repository.path })
    const service = new GitService(ctx, ctx, new SshFileSystem(host, repository.path))
    const changing = change(createGitRunner(ctx), service)
    await waitFor('the hook', () => existsSync(reached))
    await sshd.cut()
    await waitFor('the end of the connection', () => !host.isConnected)
    await connectTestHost(sshd, host)
    expect(await changing).toMatchObject(result as object)
    expect(repository.git('log', '-1', '--format=%s')).toBe(head)
  },
)
