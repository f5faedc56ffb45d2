import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import {
  ODD_NAMES,
  openRepository,
  TestRepository,
  type RepositoryState,
} from '../../../../tests/support/repositories.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { commit } from './commits.ts'
import { despiteLeftLock } from './left-lock.ts'
import { createGitRunner, type GitRunner } from './runner.ts'
import { revertAllFiles, revertFiles, stageAllFiles, stageFiles, unstageAllFiles, unstageFiles } from './staging.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-staging-'))
afterAll(() => rmSync(folder, { recursive: true }))
beforeAll(() => {
  vi.stubEnv('LC_ALL', 'C.UTF-8')
  vi.stubEnv('LANGUAGE', 'de')
  // Git then colours the names of files too.
  vi.stubEnv('GIT_CONFIG_COUNT', '1')
  vi.stubEnv('GIT_CONFIG_KEY_0', 'color.ui')
  vi.stubEnv('GIT_CONFIG_VALUE_0', 'always')
})

function open(state?: RepositoryState) {
  const repository = state ? openRepository(state, folder) : TestRepository.create(mkdtempSync(join(folder, 'new-')))
  const git = createGitRunner(new LocalExecutionContext({ root: repository.path }))
  const status = () => repository.git('status', '-z', '-uall').split('\0').filter(Boolean)
  const read = (name: string) => readFileSync(join(repository.path, name), 'utf8')
  const exists = (name: string) => existsSync(join(repository.path, name))
  return { repository, git, status, read, exists }
}

test('files with any name are staged, unstaged and restored, and nothing else', async () => {
  const { repository, git, status, read } = open('with odd names')
  // Files that the names would also match as patterns.
  repository.commit('more', { 'app/i/page.tsx': 'a\n', 'x.txt': 'a\n', 'für später.md': 'a\n' })
  repository.write({ 'app/i/page.tsx': 'mine\n', 'x.txt': 'mine\n' })
  repository.write(Object.fromEntries(ODD_NAMES.map(name => [name, 'changed\n'])))
  const others = [' M app/i/page.tsx', ' M x.txt']

  await stageFiles(git, ODD_NAMES)
  expect(status().toSorted()).toEqual([...others, ...ODD_NAMES.map(name => `M  ${name}`)].toSorted())
  await unstageFiles(git, ODD_NAMES)
  expect(status().toSorted()).toEqual([...others, ...ODD_NAMES.map(name => ` M ${name}`)].toSorted())
  await revertFiles(git, ODD_NAMES)
  expect(status()).toEqual(others)
  expect(read('für später.md')).toBe('a\n')
})

test('other repositories in the folder are never staged, with all files or with the folder around them', async () => {
  const { repository, git, status } = open()
  repository.commit('first')
  repository.write({ 'new.txt': '', 'folder/new.txt': '' })
  for (const path of ['clone', 'folder/clone']) TestRepository.create(join(repository.path, path)).commit('theirs')
  // Git would refuse all files because of a repository without commits.
  TestRepository.create(join(repository.path, 'empty'))
  const others = ['?? clone/', '?? empty/', '?? folder/clone/']
  await stageFiles(git, ['folder/'])
  expect(status()).toEqual(['A  folder/new.txt', ...others, '?? new.txt'])
  await stageAllFiles(git)
  expect(status()).toEqual(['A  folder/new.txt', 'A  new.txt', ...others])
})

test('conflict marks are only staged with a file that is staged by itself', async () => {
  const { repository, git, status } = open('amid a merge')
  repository.write({ 'other.txt': '' })
  expect(await stageAllFiles(git)).toEqual({ count: 2, unsolved: ['both.txt'] })
  expect(status()).toEqual(['UU both.txt', 'A  new.txt', 'A  other.txt'])
  expect(await stageFiles(git, ['both.txt', 'other.txt'])).toEqual(['both.txt'])
  const message = expect.stringContaining('both.txt is in conflict') as string
  expect(await commit(git, 'merge')).toEqual({ success: false, error: { type: 'conflict', message } })
  expect(await stageFiles(git, ['both.txt'])).toEqual([])
  expect(await commit(git, 'merge')).toMatchObject({ success: true })
})

test('a file with conflict marks is left out whatever its name, and no other file is', async () => {
  const { repository, git, status } = open()
  const names = ['[ab].txt', 'app/[ab]*\\?.txt', '日.txt']
  const write = (text: string) => repository.commit(text, Object.fromEntries(names.map(name => [name, text])))
  write('first')
  repository.git('switch', '-q', '-c', 'other')
  write('theirs')
  repository.git('switch', '-q', 'main')
  write('ours')
  repository.tryGit('merge', 'other')
  repository.write({ 'a.txt': '', 'app/a.txt': '', 'app/aX\\Y.txt': '' })
  const unsolved = names.map(name => `UU ${name}`)
  expect(await stageFiles(git, ['app/'])).toEqual([names[1]])
  const all = ['A  app/a.txt', 'A  app/aX\\Y.txt', ...unsolved]
  expect(status().toSorted()).toEqual(['?? a.txt', ...all])
  expect(await stageAllFiles(git)).toEqual({ count: 1, unsolved: names })
  expect(status().toSorted()).toEqual(['A  a.txt', ...all])
})

test('a folder with changes of all kinds is discarded as a whole', async () => {
  const { repository, git, status, read } = open()
  repository.commit('first', { 'src/a.txt': 'a\n', 'src/b.txt': 'b\n', 'src2/a.txt': 'a\n' })
  repository.write({ 'src/a.txt': 'new\n', 'src/new/new.txt': '', 'src2/a.txt': 'new\n' })
  rmSync(join(repository.path, 'src/b.txt'))
  await revertFiles(git, ['src/'])
  expect([status(), read('src/a.txt')]).toEqual([[' M src2/a.txt'], 'a\n'])
})

test('discarding removes only changes that are not staged', async () => {
  const make = () => {
    const opened = open()
    const { repository } = opened
    repository.commit('first', { 'both.txt': 'a\n', 'deleted.txt': 'a\n', 'unstaged.txt': 'a\n' })
    repository.write({ 'both.txt': 'staged\n', 'added.txt': 'staged\n' })
    repository.git('add', '-A')
    repository.write({ 'both.txt': 'later\n', 'added.txt': 'later\n', 'unstaged.txt': 'later\n', 'new/new.txt': 'a\n' })
    repository.write({ 'announced.txt': 'a\n', 'new/other.txt': 'a\n' })
    repository.git('add', '--intent-to-add', 'announced.txt')
    rmSync(join(repository.path, 'deleted.txt'))
    return opened
  }
  const staged = ['A  added.txt', 'M  both.txt']

  const some = make()
  await revertFiles(some.git, ['both.txt', 'deleted.txt', 'added.txt', 'unstaged.txt', 'new/new.txt', 'announced.txt'])
  expect(some.status()).toEqual([...staged, '?? new/other.txt'])
  expect(some.read('both.txt')).toBe('staged\n')

  const all = make()
  await revertAllFiles(all.git)
  expect(all.status()).toEqual(staged)
  expect(all.exists('new')).toBe(false)
})

test('discarding everything keeps files that a new line of .gitignore has hidden', async () => {
  const { repository, git, status, read, exists } = open()
  repository.commit('first', { '.gitignore': 'dist\n' })
  repository.write({ '.gitignore': 'dist\n.env\n', '.env': 'KEY=1\n', new: 'a\n' })
  await revertAllFiles(git)
  expect([read('.gitignore'), read('.env'), exists('new')]).toEqual(['dist\n', 'KEY=1\n', false])
  expect(status()).toEqual(['?? .env'])
})

test('discarding one file does not delete new files in its place', async () => {
  const { repository, git, status, read, exists } = open()
  const names = ['file', 'folder/inside.txt', 'repository', 'free', 'empty']
  repository.commit('first', { '.gitignore': 'data\n', ...Object.fromEntries(names.map(name => [name, 'a\n'])) })
  for (const name of names) rmSync(join(repository.path, name))
  rmSync(join(repository.path, 'folder'), { recursive: true })
  repository.write({ 'file/data': 'new', 'file/new': 'new', folder: 'new' })
  TestRepository.create(join(repository.path, 'repository')).commit('new')
  mkdirSync(join(repository.path, 'empty'))

  const refusal = /in the place of these, which stay as they are: file, folder\/inside\.txt, repository$/
  await expect(revertFiles(git, names)).rejects.toThrow(refusal)
  for (const name of ['file/data', 'file/new', 'folder']) expect(read(name)).toBe('new')
  expect([read('free'), read('empty')]).toEqual(['a\n', 'a\n'])
  expect(exists('repository/.git')).toBe(true)
  await revertFiles(git, ['folder', 'folder/inside.txt'])
  expect(status()).toEqual([' D file', ' T repository', '?? file/new'])
})

test('discarding a conflict restores the own side, and the merge stays in progress', async () => {
  const { repository, git, status, read } = open('amid a merge')
  await revertFiles(git, ['both.txt', 'gone.txt'])
  expect(status()).toEqual(['A  new.txt'])
  expect(read('both.txt')).toBe('a\nours\nc\n')
  expect(repository.git('rev-parse', 'MERGE_HEAD')).toMatch(/^\w{40}$/)
  // In a rebase that deletes it, the own side has no such file.
  const rebase = open('amid a rebase')
  await revertAllFiles(rebase.git)
  expect(rebase.status()).toEqual([])
  expect(rebase.exists('gone.txt')).toBe(false)
})

test('unstaging works before the first commit and amid a merge', async () => {
  const unborn = open('without commits')
  await stageAllFiles(unborn.git)
  await unstageFiles(unborn.git, ['staged.txt'])
  expect(unborn.status()).toEqual(['A  new.txt', '?? staged.txt'])
  await unstageAllFiles(unborn.git)
  expect(unborn.status()).toEqual(['?? new.txt', '?? staged.txt'])

  const merge = open('amid a merge')
  await unstageAllFiles(merge.git)
  expect(merge.repository.git('rev-parse', 'MERGE_HEAD')).toMatch(/^\w{40}$/)
})

test('thousands of files need only a few commands, and no files need none', async () => {
  const { repository, git, status } = open()
  const names = Array.from({ length: 5000 }, (_, i) => `folder/of/many/files/with a long name ${i}.txt`)
  repository.commit('first', Object.fromEntries(names.map(name => [name, 'a\n'])))
  repository.write(Object.fromEntries(names.map(name => [name, 'b\n'])))
  let commands = 0
  const counted: GitRunner = (args, options) => {
    commands++
    return git(args, options)
  }
  await stageFiles(counted, names)
  expect(status()).toHaveLength(5000)
  expect(commands).toBeLessThan(6)
  commands = 0
  for (const operation of [stageFiles, unstageFiles, revertFiles]) await operation(counted, [])
  expect(commands).toBe(0)
})

test('a failure is passed on', async () => {
  const { repository, git } = open('with odd names')
  repository.write({ '.git/index.lock': '' })
  for (const operation of [unstageAllFiles, revertAllFiles, stageAllFiles]) {
    await expect(operation(git)).rejects.toThrow(/index\.lock/)
  }
})

test('files are staged, committed and restored although an agent is staging others at that moment', async () => {
  const { repository, status, read } = open('with odd names')
  const ctx = new LocalExecutionContext({ root: repository.path })
  const lock = join(repository.path, '.git/index.lock')
  const exec = ctx.exec.bind(ctx)
  vi.spyOn(ctx, 'exec').mockImplementation((...command) =>
    exec(...command).catch((error: unknown) => {
      // The agent's git is done once ours has failed.
      rmSync(lock)
      throw error
    }),
  )
  const git = createGitRunner(ctx)
  const commitAll = (run: GitRunner) => commit(run, 'all')
  for (const [index, operation] of [stageAllFiles, commitAll, revertAllFiles].entries()) {
    repository.write({ 'a.txt': `${index}\n`, '.git/index.lock': '' })
    await operation(git)
  }
  expect([status(), read('a.txt'), repository.git('log', '-1', '--format=%s')]).toEqual([[], '0\n', 'all'])
})

test('the files that are left are staged although an agent has just deleted one of them', async () => {
  const { repository, git, status } = open('with odd names')
  repository.commit('more', { 'old.txt': 'a\n' })
  repository.write({ 'new.txt': '', 'other.txt': '' })
  rmSync(join(repository.path, 'old.txt'))
  await stageFiles(git, ['gone.txt', 'new.txt', 'old.txt'])
  expect(status()).toEqual(['A  new.txt', 'D  old.txt', '?? other.txt'])
})

test('all files are staged although one of them is gone before git comes to it', async () => {
  const { repository, git, status } = open()
  repository.git('config', 'filter.agent.clean', 'rm -f later.tmp; cat')
  repository.write({ '.gitattributes': 'first.txt filter=agent\n', 'first.txt': '', 'later.tmp': '' })
  await stageAllFiles(git)
  expect(status()).toEqual(['A  .gitattributes', 'A  first.txt'])
})

test('the lock that an ended git has left is removed, but not while a git may still need it', async () => {
  const { repository, git, exists, status } = open('with odd names')
  repository.write({ '.git/index.lock': '' })
  const running = ['git "C:\\Git\\git.exe" cat-file --batch', 'git fsmonitor--daemon run --detach', 'git commit -a']
  const mended: GitRunner = (...command) =>
    despiteLeftLock(
      () => git(...command),
      () => Promise.resolve(running),
    )
  await expect(revertAllFiles(mended)).rejects.toThrow(/index\.lock/)
  expect(exists('.git/index.lock')).toBe(true)
  expectLogged(/Removed the lock/)
  running.pop()
  await stageAllFiles(mended)
  expect(status().every(line => /^\w /.test(line))).toBe(true)
})
