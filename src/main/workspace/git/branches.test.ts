import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, expect, onTestFinished, test, vi } from 'vitest'

import type { BranchInfo } from '#shared/git.ts'

import { openRepository } from '../../../../tests/support/repositories.ts'
import { LocalExecutionContext, SshExecutionContext, type IExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { SshClientProxy } from '../../host/ssh/index.ts'
import { computeBaseRef, resolveBaseRefFromRemoteDefault } from './detection.ts'
import { GitService } from './git-service.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-branches-'))
afterAll(() => rmSync(folder, { recursive: true }))

function serviceFor(path: string) {
  const ctx = new LocalExecutionContext({ root: path })
  const commands: string[] = []
  const counted: IExecutionContext = {
    supportsLocalSpawn: true,
    exec(command, args = [], options) {
      commands.push(args.join(' '))
      return ctx.exec(command, args, options)
    },
    execStreaming: ctx.execStreaming.bind(ctx),
    dispose: () => ctx.dispose(),
  }
  return { git: new GitService(ctx, counted, new LocalFileSystem(path)), remoteCommands: commands }
}

/** A clone that is two commits ahead of its remote and one behind. */
function openClone() {
  const repository = openRepository('apart from its remote', folder)
  return { repository, remote: repository.beside('remote'), ...serviceFor(repository.path) }
}

async function rename(git: GitService, oldBranch: string, newBranch: string) {
  const renamed = await git.renameBranch(oldBranch, newBranch)
  return renamed.success ? git.renameOnRemote(oldBranch, newBranch) : renamed
}

const fails = (error: object) => ({ success: false, error })
const done = { success: true, data: undefined }

test('branches are listed with the remotes they are on, whatever their names', async () => {
  const { repository, git } = openClone()
  repository.git('remote', 'add', 'team/fork', repository.git('remote', 'get-url', 'origin'))
  repository.git('push', '-q', 'origin', 'main~2:refs/heads/feature/HEAD-fix', 'main~2:refs/heads/gone')
  repository.git('fetch', '-q', 'team/fork', 'gone')
  repository.git('branch', '-q', '--track', 'gone', 'origin/gone')
  repository.git('branch', '-q', '--track', 'follower', 'main')
  repository.git('branch', '-q', '--track', 'level', 'origin/main')
  repository.git('update-ref', '-d', 'refs/remotes/origin/gone')
  repository.git('checkout', '-q', '--detach')

  const names = (await git.getBranches()).map(item =>
    item.type === 'local'
      ? [item.branch, item.remote?.name, item.divergence?.ahead, item.divergence?.behind]
      : [item.remote.name, item.branch],
  )
  expect(names).toEqual([
    ['follower', undefined, undefined, undefined],
    ['gone', 'origin', 0, 0],
    ['level', 'origin', undefined, undefined],
    ['main', 'origin', 2, 1],
    ['origin', 'feature/HEAD-fix'],
    ['origin', 'main'],
    ['team/fork', 'gone'],
  ])
})

test('a branch starts from the newest state of the remote, or from one here', async () => {
  const { repository, remote, git } = openClone()
  const colleague = repository.beside('colleague')
  colleague.commit('newer')
  colleague.git('push', '-q')
  expect(await git.createBranch('task/a', 'main')).toEqual(done)
  expect(repository.git('rev-parse', 'task/a')).toBe(remote.git('rev-parse', 'main'))
  expect(repository.git('for-each-ref', '--format=%(upstream)', 'refs/heads/task/a')).toBe('')
  expect(await git.createBranch('task/b', 'main', false)).toEqual(done)
  expect(repository.git('rev-parse', 'task/b')).toBe(repository.git('rev-parse', 'main'))

  expect(await git.createBranch('main', 'main', true, 'nowhere')).toMatchObject(
    fails({ type: 'already_exists', name: 'main' }),
  )
  expect(await git.createBranch('x', 'none', false)).toMatchObject(fails({ type: 'invalid_base', from: 'none' }))
  for (const name of ['a..b', '--force']) {
    expect(await git.createBranch(name, 'main', false)).toMatchObject(fails({ type: 'invalid_name', name }))
  }
})

test('a branch starts from the newest commit of a pull request that is fetched like a branch', async () => {
  const { repository, remote, git } = openClone()
  const propose = (commit: string) => remote.git('update-ref', 'refs/pull/7/head', commit)
  propose('main~1')
  repository.git('config', '--add', 'remote.origin.fetch', '+refs/pull/*/head:refs/remotes/origin/pr/*')
  repository.git('push', '-q', 'origin', 'HEAD~2:refs/heads/gone')
  repository.git('fetch', '-q')
  propose('main')
  expect(await git.createBranch('review', 'pr/7')).toEqual(done)
  expect(repository.git('rev-parse', 'review')).toBe(remote.git('rev-parse', 'main'))
  remote.git('branch', '-D', 'gone')
  const title = 'This branch no longer exists on origin'
  expect(await git.createBranch('last', 'gone')).toMatchObject({ success: true, data: { title } })
})

test('a branch is renamed on the remote too, but never at the cost of others’ work', async () => {
  const { repository, remote, git } = openClone()
  const published = () => remote.git('for-each-ref', '--format=%(refname:short)').split('\n')
  repository.git('push', '-q', '-u', 'origin', 'HEAD:refs/heads/old')
  repository.git('checkout', '-q', '-b', 'old', 'origin/old')
  expect(await rename(git, 'old', 'main')).toMatchObject(fails({ type: 'already_exists', name: 'main' }))
  expect(await rename(git, 'old', 'new')).toEqual({ success: true, data: { remotePushed: true } })
  expect(published()).toEqual(['main', 'new'])
  expect(repository.git('rev-parse', '--abbrev-ref', 'new@{upstream}')).toBe('origin/new')

  // When the remote refuses the new name, the old one stays there.
  remote.git('config', 'receive.denyDeletes', 'true')
  remote.git('config', 'receive.hideRefs', 'refs/heads/secret')
  expect(await rename(git, 'new', 'secret/x')).toMatchObject(fails({ type: 'remote_push_failed' }))
  expect(published()).toEqual(['main', 'new'])

  // A branch that was started from the remote's main branch has that as upstream, but must not rename it.
  repository.git('checkout', '-q', '-b', 'fix', 'origin/main')
  expect(await rename(git, 'fix', 'fixed')).toMatchObject({ success: true })
  expect(published()).toEqual(['fixed', 'main', 'new'])
  repository.git('branch', '--no-track', 'local')
  expect(await rename(git, 'local', 'here')).toEqual({ success: true, data: { remotePushed: false } })
})

test('a branch is renamed with its settings while another git writes there', async () => {
  const { repository, git } = openClone()
  repository.git('branch', 'old', '--track', 'main')
  const lock = join(repository.path, '.git/config.lock')
  writeFileSync(lock, '')
  const renamed = rename(git, 'old', 'new')
  await vi.waitFor(() => repository.git('rev-parse', '--verify', 'refs/heads/new'), { timeout: 30_000 })
  rmSync(lock)
  expect(await renamed).toEqual({ success: true, data: { remotePushed: false } })
  expect(repository.git('rev-parse', '--abbrev-ref', 'new@{upstream}')).toBe('main')
})

test('a branch keeps its name when `HEAD` in its folder could not be updated', async () => {
  const { repository, git } = openClone()
  repository.git('checkout', '-q', '-b', 'old')
  // The lock stops git as a full disk does.
  writeFileSync(join(repository.path, '.git/HEAD.lock'), '')
  expect(await rename(git, 'old', 'new')).toMatchObject(fails({ type: 'error' }))
  expect(repository.git('for-each-ref', '--format=%(refname:short)', 'refs/heads')).toBe('main\nold')
  expect(repository.git('rev-parse', '--abbrev-ref', 'HEAD')).toBe('old')
})

test('a branch that is in use, unmerged or missing is not deleted', async () => {
  const { repository, git } = openClone()
  repository.git('branch', 'side')
  repository.git('worktree', 'add', '-q', '../tree', 'side')
  for (const branch of ['main', 'side']) {
    expect(await git.deleteBranch(branch)).toMatchObject(fails({ type: 'is_current', branch }))
  }
  repository.git('checkout', '-q', 'origin/main')
  expect(await git.deleteBranch('main', false)).toMatchObject(fails({ type: 'unmerged', branch: 'main' }))
  expect(await git.deleteBranch('main')).toEqual(done)
  expect(await git.deleteBranch('main')).toMatchObject(fails({ type: 'not_found', branch: 'main' }))
})

test('the remote is asked once for its default branch, when the clone does not know it', async () => {
  const { repository, remote, git, remoteCommands } = openClone()
  remote.git('branch', 'release/2')
  remote.git('symbolic-ref', 'HEAD', 'refs/heads/release/2')
  expect(await git.getDefaultBranch()).toBe('main')
  repository.git('remote', 'set-head', 'origin', '--delete')
  expect(await git.getDefaultBranch()).toBe('release/2')
  expect(await git.getDefaultBranch()).toBe('release/2')
  expect(remoteCommands).toHaveLength(1)
  repository.git('branch', '-m', 'trunk')
  expect(await git.getDefaultBranch('nowhere')).toBe('trunk')
})

test('an unreachable remote delays only the first branch list', async () => {
  const { repository, remote, git, remoteCommands } = openClone()
  repository.git('remote', 'set-head', 'origin', '--delete')
  remote.git('symbolic-ref', 'HEAD', 'refs/heads/release')
  remote.git('branch', 'release', 'main')
  renameSync(remote.path, `${remote.path}-away`)
  expect(await git.getDefaultBranch()).toBe('main')
  expect(await git.getDefaultBranch()).toBe('main')
  expect(remoteCommands).toHaveLength(1)
  renameSync(`${remote.path}-away`, remote.path)
  await git.fetch()
  expect(await git.getDefaultBranch()).toBe('release')
})

test('without a connection to the host, branches and remotes fail instead of being empty', async () => {
  const away = new SshExecutionContext(new SshClientProxy(), { root: folder })
  const git = new GitService(away, away, new LocalFileSystem(folder))
  const questions = [git.getRemotes(), git.getCurrentBranch(), git.getHeadState(), git.getMergeBase('a', 'b')]
  for (const question of questions) await expect(question).rejects.toThrow('SSH connection is not available')
})

test('a folder is examined before it becomes a project', async () => {
  const { repository, remote } = openClone()
  repository.git('checkout', '-q', '-b', 'feature/x')
  repository.write({ 'inside/a.txt': '' })
  const detected = await serviceFor(join(repository.path, 'inside')).git.detectInfo()
  expect(detected).toEqual({ isGitRepo: true, baseRef: 'origin/feature/x', rootPath: repository.path })

  const plain = join(folder, 'plain')
  mkdirSync(plain)
  const { git } = serviceFor(plain)
  expect(await git.detectInfo()).toEqual({ isGitRepo: false, baseRef: 'main', rootPath: plain })
  await expect(serviceFor(remote.path).git.detectInfo()).rejects.toThrow('This is a bare repository')
  await git.initRepository()
  await git.addRemote('--own', '--upload-pack=x')
  expect(await git.getRemotes()).toEqual([{ name: '--own', url: '--upload-pack=x' }])
  expect(await git.detectInfo()).toMatchObject({ isGitRepo: true, rootPath: plain })
})

test('a look at a stranger’s repository runs none of its programs, and does not wait for its pipes', async () => {
  const { repository } = openClone()
  const ran = join(folder, 'ran')
  const inside = { 'inside/a.txt': '' }
  repository.write(inside)
  for (const key of ['core.fsmonitor', 'core.sshCommand']) repository.git('config', key, `touch ${ran}; false`)
  repository.git('config', 'remote.origin.url', 'ssh://example.com/x')
  writeFileSync(join(repository.path, '.git/HEAD'), `${repository.git('rev-parse', 'HEAD')}\n`)
  const { git } = serviceFor(repository.path)
  expect(await git.findWorkingCopy()).toBe(repository.path)
  expect(existsSync(ran)).toBe(false)

  // The person's home, for example.
  repository.git('config', 'core.worktree', folder)
  await expect(git.findWorkingCopy()).rejects.toThrow('name another folder')

  rmSync(join(repository.path, '.git/HEAD'))
  execFileSync('mkfifo', [join(repository.path, '.git/HEAD')])
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const waiting = expect(serviceFor(repository.path).git.findWorkingCopy()).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(20_000)
  await waiting
})

test('a base ref starts with its remote', () => {
  expect(computeBaseRef(undefined, 'origin', 'develop')).toBe('origin/develop')
  expect(computeBaseRef('', 'https://host/a.git', '/develop')).toBe('origin/develop')
  expect(computeBaseRef('https://host/a', ' up ', ' ')).toBe('up/main')
  expect(computeBaseRef()).toBe('main')

  const branches: BranchInfo[] = [{ type: 'remote', branch: 'release/2', remote: { name: 'origin', url: '' } }]
  const resolve = (detectedBaseRef: string, gitDefaultBranch: string) =>
    resolveBaseRefFromRemoteDefault({ detectedBaseRef, gitDefaultBranch, branches })
  expect(resolve('origin/develop', 'release/2')).toBe('origin/release/2')
  expect(resolve('origin/develop', 'main')).toBe('origin/develop')
  expect(resolve('feature/x', 'release/2')).toBe('feature/x')
})
