import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { TestRepository } from '../../../../tests/support/repositories.ts'
import { waitFor } from '../../../../tests/support/wait-for.ts'
import { HookBus } from '../../core/hooks/index.ts'
import type * as files from '../../host/fs/index.ts'
import { GitWatcherRegistry } from './git-watcher-registry.ts'
import { readRefChanges } from './read-changes.ts'

/** Says that changes were missed, as the watchers of macOS and Windows do after an error. */
let miss = () => {}
vi.mock('../../host/fs/index.ts', async importOriginal => {
  const original = await importOriginal<typeof files>()
  const watchFolder: typeof files.watchFolder = (path, options) => {
    miss = () => options.onChanges([{ type: 'missed', entryType: 'directory', path: '' }])
    return original.watchFolder(path, options)
  }
  return { ...original, watchFolder }
})

let folder: string
let repository: TestRepository
let registry: GitWatcherRegistry
let projects: HookBus<any>
let tasks: HookBus<any>
/** The events that the window got, as "kind workspace" or "kind branch branch". */
let told: string[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-git-watcher-'))
  repository = TestRepository.create(join(folder, 'repository'))
  repository.commit('first', { 'a.txt': 'a\n' })
  projects = new HookBus('Projects')
  tasks = new HookBus('Tasks')
  told = []
  const emit = (_event: unknown, data?: any) => {
    const { kind, workspaceId, changedRefs = [] } = data
    const refs = changedRefs.map(({ branch }: any) => [branch.remote?.name, branch.branch].filter(Boolean).join('/'))
    told.push([kind, ...(workspaceId ? [workspaceId] : refs.toSorted())].join(' '))
  }
  registry = new GitWatcherRegistry({ events: { emit }, projectManager: projects, taskManager: { hooks: tasks } })
  registry.initialize()
})
afterEach(() => {
  registry.dispose()
  rmSync(folder, { recursive: true })
})

const open = (repoPath: string, type = 'local') => projects.callHook('projectOpened', 'p', { type, repoPath })
const live = (taskId: string, workspaceId: string, worktreeGitDir?: string) =>
  tasks._emit('task:provisioned', { projectId: 'p', taskId, workspaceId, worktreeGitDir })
const over = (taskId: string, workspaceId: string) =>
  tasks._emit('task:torn-down', { projectId: 'p', taskId, workspaceId })

/** Runs the action, and waits until the window has got exactly the expected events. */
async function heard(action: () => void, ...expected: string[]): Promise<void> {
  told = []
  action()
  await waitFor(expected.join(', '), () => expected.every(change => told.includes(change)))
  // No other event was sent before or in between.
  expect([...new Set(told)].toSorted()).toEqual(expected.toSorted())
}

test('changes of branches, remotes and settings by another program are reported with their names', async () => {
  TestRepository.clone(repository.path, join(folder, 'clone'))
  const clone = repository.beside('clone')
  await open(clone.path)
  await heard(() => clone.git('branch', 'feature/x'), 'local-refs feature/x')
  await heard(() => clone.git('checkout', '-q', 'feature/x'), 'local-refs')
  repository.git('branch', 'theirs')
  await heard(() => clone.git('fetch', '-q'), 'remote-refs origin/theirs')
  await heard(() => clone.git('config', 'user.name', 'Bo'), 'config')
})

test('a change that may affect everything is reported without names', () => {
  const kinds = (...files: string[]) => readRefChanges(new Set(files), '')
  expect(kinds('packed-refs')).toEqual([{ kind: 'local-refs' }, { kind: 'remote-refs' }])
  expect(kinds('refs/remotes/origin')).toEqual([{ kind: 'remote-refs' }])
  expect(kinds('reftable/tables.list')).toEqual([{ kind: 'local-refs' }, { kind: 'remote-refs' }])
  expect(kinds('FETCH_HEAD', 'index', 'worktrees/x/HEAD')).toEqual([])
})

const version = execFileSync('git', ['version'], { encoding: 'utf8' })
// Older versions of git have no such repositories, and 3.0 makes them by default.
test.runIf(/ (2\.(4[5-9]|[5-9]\d)|[3-9])\./.test(version))(
  'changes are reported in a repository whose references are in tables',
  async () => {
    const tables = TestRepository.create(join(folder, 'tables'), '--ref-format=reftable')
    tables.commit('first')
    tables.git('worktree', 'add', '-q', '-b', 'task', '../worktree')
    const worktree = tables.beside('worktree')
    await open(tables.path)
    live('a', 'main copy', '')
    live('b', 'task copy', 'worktrees/worktree')
    const refs = ['local-refs', 'remote-refs']
    await heard(
      () => worktree.git('commit', '-q', '--allow-empty', '-m', 'second'),
      'head task copy',
      'head main copy',
      ...refs,
    )
    await heard(() => worktree.git('switch', '-q', '--detach'), 'head task copy')
    await heard(() => tables.git('branch', 'other'), 'head main copy', ...refs)
  },
)

test('after changes were missed, everything is reported', async () => {
  repository.git('worktree', 'add', '-q', '-b', 'task', '../worktree')
  await open(repository.path)
  live('a', 'main copy', '')
  live('b', 'task copy', 'worktrees/worktree')
  const copies = ['main copy', 'task copy'].flatMap(copy => [`index ${copy}`, `head ${copy}`])
  await heard(miss, ...copies, 'local-refs', 'remote-refs', 'config')
})

test('changes of a working copy are reported as long as one task is live in it', async () => {
  repository.git('worktree', 'add', '-q', '-b', 'task', '../worktree')
  const worktree = repository.beside('worktree')
  await open(repository.path)
  live('a', 'main copy', '')
  live('b', 'task copy', 'worktrees/worktree')
  live('c', 'task copy', 'worktrees/worktree')
  live('d', 'elsewhere')
  worktree.write({ 'a.txt': 'b\n' })
  await heard(() => worktree.git('add', '-A'), 'index task copy')
  over('b', 'task copy')
  await heard(
    () => worktree.git('commit', '-q', '-m', 'second'),
    'index task copy',
    'head task copy',
    'local-refs task',
  )
  // Of the working copy's own files only the log changes.
  await heard(() => worktree.git('reset', '-q', '--soft', 'HEAD~1'), 'head task copy', 'local-refs task')
  over('c', 'task copy')
  worktree.git('checkout', '-q', '--detach')
  await heard(() => repository.git('checkout', '-q', '--detach'), 'head main copy', 'index main copy', 'local-refs')

  projects._emit('projectClosed', 'p')
  repository.git('branch', 'unheard')
  await open(repository.path)
  await heard(() => repository.git('branch', 'heard'), 'local-refs heard')
})

test('changes of a project that is itself a worktree are reported too', async () => {
  repository.git('worktree', 'add', '-q', '-b', 'task', '../worktree')
  const worktree = repository.beside('worktree')
  await open(worktree.path)
  live('a', 'main copy', 'worktrees/worktree')
  await heard(() => worktree.git('checkout', '-q', '--detach'), 'head main copy', 'index main copy', 'local-refs')
})
