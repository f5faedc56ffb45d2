import { chmodSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test, vi } from 'vitest'

import type { BranchInfo, FileChange } from '#shared/git.ts'

import {
  ODD_NAMES,
  openRepository,
  REPOSITORY_STATES,
  TestRepository,
  type RepositoryState,
} from '../../../../tests/support/repositories.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { LocalExecutionContext, SshExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem, SshFileSystem } from '../../host/fs/index.ts'
import type { SshClientProxy } from '../../host/ssh/index.ts'
import { connectTestHost } from '../../host/ssh/testing.ts'
import { GitService } from './git-service.ts'
import { readEach } from './untracked-files.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-git-'))
let sshd: Sshd
let host: SshClientProxy
afterAll(async () => {
  await sshd.close()
  rmSync(folder, { recursive: true })
})

// The results must not depend on the person's language or git settings.
const SETTINGS = `
[color]
  ui = always
[column]
  ui = always
[core]
  quotePath = true
[diff]
  external = false
  noprefix = true
  suppressBlankEmpty = true
  submodule = log
[branch]
  sort = -committerdate
[log]
  showSignature = true
  showRoot = false
  decorate = full
[format]
  pretty = oneline
[i18n]
  logOutputEncoding = ISO-8859-1
[status]
  short = true
  branch = true
  showUntrackedFiles = no
`
beforeAll(async () => {
  writeFileSync(join(folder, 'settings'), SETTINGS)
  const env = { GIT_CONFIG_GLOBAL: join(folder, 'settings'), LC_ALL: 'C.UTF-8', LANGUAGE: 'de' }
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  sshd = await startSshd({ env })
  host = await connectTestHost(sshd)
})

const change = ({ status, path, additions, deletions }: FileChange) => `${status} ${path} +${additions} -${deletions}`
const branchName = (item: BranchInfo) => {
  if (item.type === 'remote') return `${item.remote.name}/${item.branch}`
  const { ahead, behind } = item.divergence ?? {}
  return item.branch + (item.remote ? ` → ${item.remote.name} +${ahead} -${behind}` : '')
}

interface Expected {
  head: string | undefined
  staged?: string[]
  unstaged?: string[]
  log?: string[]
  branches?: string[]
}

const EXPECTED: Record<RepositoryState, Expected> = {
  'without commits': {
    head: 'main',
    staged: ['added staged.txt +1 -0'],
    unstaged: ['added new.txt +2 -0'],
    branches: [],
  },
  'on a commit': { head: undefined },
  'amid a merge': {
    head: 'main',
    staged: ['added new.txt +1 -0'],
    unstaged: ['conflicted both.txt +4 -0', 'conflicted gone.txt +0 -0'],
    log: ['ours', 'base'],
    branches: ['main', 'other'],
  },
  'amid a rebase': {
    head: undefined,
    unstaged: ['conflicted both.txt +4 -0', 'conflicted gone.txt +0 -0'],
    log: ['theirs', 'base'],
    branches: ['main', 'other'],
  },
  'apart from its remote': {
    head: 'main',
    log: ['ours too *', 'ours *', 'first'],
    branches: ['main → origin +2 -1', 'origin/main'],
  },
  'with a submodule': { head: 'main', unstaged: ['modified module +0 -0'] },
  'with pointers to large files': { head: 'main', unstaged: ['modified picture.png +1 -1'] },
  'with odd names': { head: 'main', unstaged: ODD_NAMES.toSorted().map(name => `modified ${name} +1 -0`) },
  'with long ids': { head: 'main', unstaged: ['modified kept.txt +1 -0'] },
  'in a second worktree': { head: 'feature/x', unstaged: ['added new.txt +1 -0'], branches: ['feature/x', 'main'] },
  'cloned without its history': {
    head: 'main',
    log: ['second'],
    branches: ['main → origin +undefined -undefined', 'origin/main'],
  },
}

type Place = 'here' | 'on an SSH host'

function serviceFor(path: string, place: Place): GitService {
  const isHere = place === 'here'
  const ctx = isHere ? new LocalExecutionContext({ root: path }) : new SshExecutionContext(host, { root: path })
  return new GitService(ctx, ctx, isHere ? new LocalFileSystem(path) : new SshFileSystem(host, path))
}

test.each<[RepositoryState, Place]>([
  ...REPOSITORY_STATES.map((state): [RepositoryState, Place] => [state, 'here']),
  ['without commits', 'on an SSH host'],
  ['apart from its remote', 'on an SSH host'],
  ['with odd names', 'on an SSH host'],
])('a repository %s answers every question %s', async (state, place) => {
  const repository = openRepository(state, folder)
  const git = serviceFor(repository.path, place)
  const { head, staged = [], unstaged = [], log = ['first'], branches = ['main'] } = EXPECTED[state]
  const isUnborn = state === 'without commits'

  const [status, headState, found, defaultBranch, detected, changed, ...missing] = await Promise.all([
    git.getFullStatus(),
    git.getHeadState(),
    git.getBranches(),
    git.getDefaultBranch(),
    git.detectInfo(),
    git.getChangedFiles({ kind: 'staged' }),
    git.getFileAtHead('missing.txt'),
    git.getFileAtIndex('missing.txt'),
    git.getImageAtRef('missing.png', 'HEAD'),
  ])
  expect(status.staged.map(change)).toEqual(staged)
  expect(status.unstaged.map(change)).toEqual(unstaged)
  expect(status.currentBranch).toBe(isUnborn ? null : (head ?? null))
  expect(status.headCommit).toBe(isUnborn ? undefined : repository.git('rev-parse', 'HEAD'))
  const shortId = expect.stringMatching(/^[0-9a-f]{7,}$/) as string
  const rebasing = state === 'amid a rebase' ? { rebasing: 'main' } : {}
  expect(status.detachedHead).toEqual(isUnborn || head ? undefined : { commit: shortId, ...rebasing })
  expect(status.isMerging).toBe(state === 'amid a merge' || undefined)
  expect(headState).toEqual({ headName: head, isUnborn })
  expect(found.map(branchName)).toEqual(branches)
  expect(defaultBranch).toBe('main')
  const baseRef = branches.includes('origin/main') ? 'origin/main' : (head ?? 'main')
  expect(detected).toEqual({ isGitRepo: true, baseRef, rootPath: repository.path })
  expect(changed.map(change).filter(text => !text.startsWith('conflicted'))).toEqual(staged)
  const noImage = place === 'here' ? { kind: 'missing' } : { kind: 'unavailable', reason: 'ssh' }
  expect(missing).toEqual([null, null, noImage])

  if (isUnborn) {
    await expect(git.getLatestCommit()).rejects.toThrow("bad revision 'HEAD'")
    expect(await git.getFileAtIndex('staged.txt')).toBe('a\n')
    expect((await git.getFileDiff('new.txt')).lines).toHaveLength(2)
  } else {
    const [page, files, ...texts] = await Promise.all([
      git.getLog(),
      git.getCommitFiles('HEAD'),
      git.getFileAtHead('kept.txt'),
      git.getFileAtIndex('kept.txt'),
    ])
    expect(page.commits.map(commit => commit.subject + (commit.isPushed ? '' : ' *'))).toEqual(log)
    expect(files).not.toEqual([])
    expect(texts).toEqual(['one\n', 'one\n'])
    const first = await git.getCommitFileDiff(page.commits.at(-1)?.hash ?? '', 'kept.txt')
    expect(first.lines).toEqual([{ type: 'add', right: 'one' }])
  }
  git.dispose()
})

test('a file that was just staged is in the status, even while an earlier status is still being read', async () => {
  const { path } = openRepository('without commits', folder)
  const ctx = new LocalExecutionContext({ root: path })
  let finish = () => {}
  vi.spyOn(ctx, 'execStreaming').mockImplementationOnce(() => new Promise<void>(resolve => (finish = resolve)))
  const git = new GitService(ctx, ctx, new LocalFileSystem(path))
  const earlier = git.getFullStatus()
  await git.stageAllFiles()
  const [later, shared] = await Promise.all([git.getFullStatus(), git.getFullStatus()])
  expect(shared).toBe(later)
  expect(later.staged).toHaveLength(2)
  finish()
  await earlier
})

test('thousands of files are counted, staged and restored on an SSH host, by a handful of commands', async () => {
  const repository = openRepository('with odd names', folder)
  const names = Array.from({ length: 3000 }, (_, i) => `Ordner für 'später'/eine Datei mit langem Namen ${i}.txt`)
  repository.write(Object.fromEntries(names.map(name => [name, 'a\nb\n'])))
  const git = serviceFor(repository.path, 'on an SSH host')
  const { unstaged } = await git.getFullStatus()
  expect(unstaged).toHaveLength(names.length + ODD_NAMES.length)
  expect(unstaged.every(({ additions }) => additions > 0)).toBe(true)

  await git.stageFiles([...names, ...ODD_NAMES])
  expect((await git.getStagedChanges()).totalAdded).toBe(names.length * 2 + ODD_NAMES.length)
  await git.unstageAllFiles()
  await git.revertFiles([...names, ...ODD_NAMES])
  expect(await git.getStatus()).toEqual({ changes: [], currentBranch: 'main' })
})

test('without those commands, new files are read one by one', async () => {
  writeFileSync(join(folder, 'short.txt'), 'a\nb')
  writeFileSync(join(folder, 'long.txt'), '\n'.repeat(512 * 1024 + 1))
  const details = await readEach(new LocalFileSystem(folder), ['short.txt', 'long.txt'])
  expect(details).toEqual(new Map([['short.txt', { additions: 1 }]]))
})

test('changes of modes, links and submodules say what they are', async () => {
  const repository = TestRepository.create(mkdtempSync(join(folder, 'kinds-')))
  const part = TestRepository.create(join(repository.path, 'part'))
  part.commit('one', { 'a.txt': 'a' })
  symlinkSync('nowhere', join(repository.path, 'link'))
  repository.commit('first', { 'run.sh': 'true', 'text.txt': 'a' })
  part.commit('two', { 'a.txt': 'b' })
  rmSync(join(repository.path, 'link'))
  symlinkSync('elsewhere', join(repository.path, 'link'))
  chmodSync(join(repository.path, 'run.sh'), 0o755)
  repository.write({ 'text.txt': 'b' })
  symlinkSync('nowhere', join(repository.path, 'new link'))
  const ctx = new LocalExecutionContext({ root: repository.path })
  const git = new GitService(ctx, ctx, new LocalFileSystem(repository.path))
  const kinds = (changes: FileChange[]) =>
    changes.toSorted((a, b) => a.path.localeCompare(b.path)).map(({ path, kind }) => [path, kind])
  const expected = [
    ['link', 'link'],
    ['new link', 'link'],
    ['part', 'submodule'],
    ['run.sh', 'executable'],
    ['text.txt', undefined],
  ]
  expect(kinds((await git.getFullStatus()).unstaged)).toEqual(expected)
  repository.git('add', '-A')
  expect(kinds((await git.getFullStatus()).staged)).toEqual(expected)
  repository.git('commit', '-q', '-m', 'second')
  expect(kinds(await git.getCommitFiles('HEAD'))).toEqual(expected)
})
