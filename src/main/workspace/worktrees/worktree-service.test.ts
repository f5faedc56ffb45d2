/*
 * Runs the worktree service against real git repositories on disk and compares the folders,
 * branches, files and outcomes it leaves. One template repository is committed once; before each
 * test it is copied into a fresh root, and a service is opened on the copy with its pool beside
 * it. Tests prepare a state with plain git or file calls, go through the service, and then look at
 * the disk again rather than trust the returned value alone. Where a command must fail, be counted
 * or be answered differently, a test opens a second service on the same repository with an
 * `around` that wraps the command runner.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'

import { allowLogged, expectLogged } from '../../../../tests/support/logs.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { openProject } from '../../../../tests/support/worktree-project.ts'
import type { FindOccupant } from './worktree-pool.ts'
import type { WorktreeService } from './worktree-service.ts'

/** Copied for each test, since starting git takes longer than copying a few files. */
const template = mkdtempSync(join(tmpdir(), 'tolvan-worktrees-'))
// Later tests lean on these ignore rules: `.env*` stands for private files that git does not
// report, and `ignored/` for a place where caches, nested repositories and mounts can lie without
// showing in the status. Changing them changes what many cases below prove.
beforeAll(() => {
  TestRepository.create(template).commit('first', {
    'a.txt': 'a\n',
    'docs/b.txt': 'b\n',
    '.gitignore': '.env*\nignored/\n',
  })
})
afterAll(() => rmSync(template, { recursive: true }))

/**
 * These are assigned anew before each test, so helpers must read them when called and not when the
 * file is loaded. Nothing made by one test is visible to the next.
 */
let root: string
let repository: TestRepository
let worktrees: WorktreeService
/** The pool's folder. */
let pool: string

beforeEach(async () => {
  // Git reports worktree paths with links resolved, and the temporary folder may itself be reached
  // through a link. Without `realpathSync` the exact path comparisons below would fail on such a
  // system although the folders are the same.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-worktrees-')))
  cpSync(template, join(root, 'projects/app'), { recursive: true })
  // Must come before `open`, whose default for `own` reads this variable at the time of the call.
  repository = new TestRepository(join(root, 'projects/app'))
  ;({ worktrees } = await open('app'))
  // The pool's folder is the worktree directory plus the project's name. When a place in it cannot
  // be used, the tests expect a second folder with the first eight characters of the id added:
  // `app` and `12345678-90ab` give `app-12345678`.
  pool = join(root, 'worktrees/app')
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

type Options = Parameters<typeof openProject>[1]
/**
 * Another service on the same repository, as after a restart or with other options. Passing
 * `undefined` for `id` keeps the default, which the tests with options need in order to reach the
 * same pool. The options are spread last, so they also win over the id, name and directory.
 */
const open = (name: string, own = repository, id = '12345678-90ab', options: Partial<Options> = {}) =>
  openProject(own, { id, name, worktreeDirectory: join(root, 'worktrees'), ...options })
const main = { type: 'local', branch: 'main' } as const
const write = (path: string, text = 'work\n') => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}
/**
 * Throws when the service reports a failure, so that a test which only wants a folder stops at the
 * real cause instead of at a later comparison. It branches off `main` if the branch is missing; an
 * existing branch is used as it is.
 */
async function make(branch: string, service = worktrees): Promise<string> {
  const result = await service.checkoutBranchWorktree(main, branch)
  if (!result.success) throw new Error(JSON.stringify(result.error), { cause: result.error })
  return result.data
}

describe('finding and making', () => {
  test('a missing branch is created from its source, and a second call returns the same folder', async () => {
    expect(await worktrees.getWorktree('tolvan/fix')).toBeUndefined()
    const folder = await make('tolvan/fix')
    expect(folder).toBe(join(pool, 'tolvan/fix'))
    expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('a\n')
    expect(new TestRepository(folder).git('branch', '--show-current')).toBe('tolvan/fix')
    expect(await make('tolvan/fix')).toBe(folder)
    expect(await worktrees.getWorktree('tolvan/fix')).toBe(folder)
    expect(await worktrees.checkoutExistingBranch('tolvan/fix')).toEqual({ success: true, data: folder })
  })

  // Both the main checkout and a worktree made by hand count as places to work, since git refuses
  // to check out one branch twice. They are still not the pool's to give out or to delete:
  // `discardWork` gives up the work, not the ownership check, so the answer is `taken`.
  test('a branch that is checked out elsewhere is worked on there, but is no worktree of the pool', async () => {
    repository.git('worktree', 'add', '-q', '-b', 'mine', join(root, 'mine'))
    expect(await worktrees.checkoutExistingBranch('main')).toEqual({ success: true, data: repository.path })
    expect(await worktrees.checkoutExistingBranch('mine')).toEqual({ success: true, data: join(root, 'mine') })
    expect(await worktrees.getWorktree('mine')).toBeUndefined()
    expect(await worktrees.removeWorktree(join(root, 'mine'), { discardWork: true })).toBe('taken')
    expect(existsSync(join(root, 'mine/a.txt'))).toBe(true)
  })

  // Both remotes have a branch `shared`, each with its own text in `from.txt`, so the text tells
  // which remote was used. The settings name `upstream`, which must win over `origin` even though
  // `origin` was added first.
  test('branches of remotes are fetched, and the configured remote comes first', async () => {
    for (const name of ['origin', 'upstream']) {
      const remote = TestRepository.clone(repository.path, join(root, name))
      remote.git('switch', '-q', '-c', 'shared')
      remote.commit(name, { 'from.txt': name })
      repository.git('remote', 'add', name, remote.path)
    }
    repository.write({ '.tolvan.json': '{ "remote": "upstream" }' })
    const folder = await worktrees.checkoutExistingBranch('shared')
    expect(folder).toEqual({ success: true, data: join(pool, 'shared') })
    expect(readFileSync(join(pool, 'shared/from.txt'), 'utf8')).toBe('upstream')
    expect(repository.git('rev-parse', '--abbrev-ref', 'shared@{upstream}')).toBe('upstream/shared')

    // A source that names its remote wins over the settings, hence `origin` here. The new branch
    // only starts from that commit: it must not follow `origin/shared`, or a later push or pull
    // would concern somebody else's branch.
    const source = { type: 'remote', branch: 'shared', remote: { name: 'origin', url: '' } } as const
    await worktrees.checkoutBranchWorktree(source, 'tolvan/on-top')
    expect(readFileSync(join(pool, 'tolvan/on-top/from.txt'), 'utf8')).toBe('origin')
    expect(() => repository.git('rev-parse', 'tolvan/on-top@{upstream}')).toThrow('no upstream')
  })

  test('a branch follows its remote also when another git writes the settings meanwhile', async () => {
    const remote = TestRepository.clone(repository.path, join(root, 'origin'))
    remote.git('branch', 'shared')
    repository.git('remote', 'add', 'origin', remote.path)
    const lock = join(repository.path, '.git/config.lock')
    // Git takes `config.lock` before it writes the settings and gives up if the file is there. An
    // empty one therefore acts as another git that is busy writing.
    writeFileSync(lock, '')
    const making = worktrees.checkoutExistingBranch('shared')
    // The lock goes only once the files are checked out, so the upstream cannot have been written
    // before. The call has to keep trying until the settings are free; if it gave up at the first
    // refusal, the branch would follow nothing.
    await vi.waitFor(() => expect(existsSync(join(pool, 'shared/a.txt'))).toBe(true), { timeout: 30_000 })
    rmSync(lock)
    expect(await making).toEqual({ success: true, data: join(pool, 'shared') })
    expect(repository.git('rev-parse', '--abbrev-ref', 'shared@{upstream}')).toBe('origin/shared')
  })

  test('a missing branch is named in the error', async () => {
    // The error names the branch that could not be found, which is not always the one asked for.
    // With no source it is the new branch itself; with the source `gone` it is `gone`, although
    // `new` was to be created.
    const missing = (branch: string) => ({ success: false, error: { type: 'branch-not-found', branch } })
    expect(await worktrees.checkoutExistingBranch('nowhere')).toEqual(missing('nowhere'))
    expect(await worktrees.checkoutBranchWorktree(undefined, 'new')).toEqual(missing('new'))
    expect(await worktrees.checkoutBranchWorktree({ type: 'local', branch: 'gone' }, 'new')).toEqual(missing('gone'))
    // None of these is a name that git accepts for a branch, and some would leave the pool if
    // joined to its path: from `worktrees/app`, `../../projects/app` leads to the project itself.
    // They must end as a failed setup and not as a missing branch, and a look-up must find nothing
    // for them without throwing.
    for (const name of ['../../projects/app', '/etc', 'a//b', '-x', 'a/../b', '', 'a b']) {
      expect(await worktrees.checkoutBranchWorktree(main, name)).toMatchObject({
        error: { type: 'worktree-setup-failed', cause: expect.any(Error) },
      })
      expect(await worktrees.getWorktree(name)).toBeUndefined()
    }
  })

  test('concurrent calls all succeed, and two calls for one branch get the same folder', async () => {
    // Twelve calls for ten branches: `n % 10` makes the last two ask for `tolvan/0` and `tolvan/1`
    // again while the first calls for them are still running.
    const names = Array.from({ length: 12 }, (_, n) => `tolvan/${n % 10}`)
    const folders = await Promise.all(names.map(name => make(name)))
    expect(folders).toEqual(names.map(name => join(pool, name)))
    for (const folder of folders) expect(existsSync(join(folder, 'docs/b.txt'))).toBe(true)
  })
})

describe('folders that hold something else', () => {
  test('a branch named like the folder of other branches gets another folder, and theirs stay', async () => {
    // Leaves an untracked file in the folder, so that the end of the test can show that it was
    // neither replaced nor moved.
    write(join(await make('tolvan/a'), 'new.txt'))
    // The branch was renamed, but its folder stays. Only now can there be a branch "tolvan".
    repository.git('branch', '-m', 'tolvan/a', 'other')
    expect(await worktrees.getWorktree('tolvan')).toBeUndefined()
    expect(await make('tolvan')).toBe(join(root, 'worktrees/app-12345678/tolvan'))
    // A worktree is not created inside another working copy either.
    write(join(await make('feature'), 'new.txt'))
    repository.git('branch', '-m', 'feature', 'renamed')
    expect(await make('feature/x')).toBe(join(root, 'worktrees/app-12345678/feature/x'))
    for (const folder of ['tolvan/a', 'feature'])
      expect(readFileSync(join(pool, folder, 'new.txt'), 'utf8')).toBe('work\n')
  })

  test('two projects of one name, and copies of a project, never share a worktree', async () => {
    expectLogged(/WorktreePool: kept a worktree/)
    write(join(await make('fix'), 'new.txt'))
    // The clone has its own records and knows nothing of the first project's worktrees. The copy
    // takes `.git` along, records included, so its git lists the first project's `fix` as if it
    // were its own. Both must end up with the same behaviour.
    for (const [id, path, prepare] of [
      ['other-project', join(root, 'elsewhere/app'), (to: string) => TestRepository.clone(repository.path, to)],
      [
        'copied-project',
        join(root, 'copy/app'),
        (to: string) => (cpSync(repository.path, to, { recursive: true }), new TestRepository(to)),
      ],
    ] as const) {
      // The ids are cut to eight characters for the folder: `other-project` gives `app-other-pr`,
      // and `copied-project` gives `app-copied-p`.
      const other = prepare(path)
      const { worktrees: theirs } = await open('app', other, id)
      expect(await theirs.getWorktree('fix')).toBeUndefined()
      const folder = await make('fix', theirs)
      expect(folder).toBe(join(root, `worktrees/app-${id.slice(0, 8)}/fix`))
      // Which refusal it is depends on how the folder came to be known, so only the deletion is
      // ruled out here. The status after the loop then shows that the first project's worktree
      // still works and still holds its new file.
      expect(await theirs.removeWorktree(join(pool, 'fix'), { discardWork: true })).not.toBe('gone')
      expect(await theirs.removeWorktree(folder, { discardWork: true })).toBe('gone')
      expect(existsSync(folder)).toBe(false)
    }
    expect(new TestRepository(join(pool, 'fix')).git('status', '--porcelain')).toBe('?? new.txt')
  })

  test('a worktree directory that contains the project itself does not endanger it', async () => {
    // With this directory and the name `app`, the first choice for the pool is `projects/app`,
    // which is the project. Its tracked folder `docs` then lies exactly where a worktree for a
    // branch `docs` would go, so the name with the id has to be used instead. The empty status
    // shows that nothing was put into the project or taken from it.
    const own = await openProject(repository, {
      id: 'abcdefghij',
      name: 'app',
      worktreeDirectory: join(root, 'projects'),
    })
    expect(await own.worktrees.getWorktree('docs')).toBeUndefined()
    expect(await make('docs', own.worktrees)).toBe(join(root, 'projects/app-abcdefgh/docs'))
    expect(repository.git('status', '--porcelain')).toBe('')
  })

  test('files that belong to no working copy are moved out of the way', async () => {
    expectLogged(/WorktreePool: moved files out of the way of a new worktree/)
    write(join(pool, 'fix/deep/notes.txt'))
    const folder = await make('fix')
    expect(readdirSync(folder)).not.toContain('deep')
    // The whole folder `fix` is moved within the pool, under a hidden name that starts with
    // `.left-over-fix`. Should there be none, `aside` is empty and the read below fails, as it
    // should.
    const [aside = ''] = readdirSync(pool).filter(name => name.startsWith('.left-over-fix'))
    expect(readFileSync(join(pool, aside, 'deep/notes.txt'), 'utf8')).toBe('work\n')
  })

  test('a link in the place of a worktree is not followed', async () => {
    write(join(root, 'precious/file.txt'))
    mkdirSync(pool, { recursive: true })
    symlinkSync(join(root, 'precious'), join(pool, 'fix'))
    // Whether this succeeds is left open on purpose, and so is the outcome of the removal. What
    // counts is that neither of them writes or deletes through the link.
    await worktrees.checkoutBranchWorktree(main, 'fix')
    await worktrees.removeWorktree(join(pool, 'fix'), { discardWork: true })
    expect(readdirSync(join(root, 'precious'))).toEqual(['file.txt'])
    symlinkSync(join(root, 'precious'), join(pool, 'linked'))
    // Here the link is a parent of the wanted path and not the path itself. Creating `linked/fix`
    // in the pool would put the worktree into `precious`, so the second folder is used.
    expect(await make('linked/fix')).toBe(join(`${pool}-12345678`, 'linked/fix'))
    expect(readdirSync(join(root, 'precious'))).toEqual(['file.txt'])
  })
})

describe('removing', () => {
  test('a worktree without work is removed, its branch stays, and it can be created again', async () => {
    const folder = await make('tolvan/fix')
    const worktree = new TestRepository(folder)
    // Leaving the branch and returning to it adds entries to the worktree's own log of `HEAD`.
    // Those alone must not count as work, as each commit they name is still on the branch.
    worktree.git('switch', '-q', '--detach')
    worktree.git('switch', '-q', 'tolvan/fix')
    worktree.commit('work')
    // The commit before the amendment is only in logs.
    worktree.write({ 'a.txt': 'mine\n' })
    // The commit that this replaces stays in the branch's log, which git keeps with the repository
    // and not with the worktree. Removing the folder therefore loses nothing, unlike the lone
    // commits further down, which only the worktree's own log knows.
    worktree.git('commit', '-q', '-a', '--amend', '--no-edit')
    expect(await worktrees.removeWorktree(folder)).toBe('gone')
    // The parent folder `tolvan` is left empty, and no `.removed` folder stays behind in the pool.
    // Git must have forgotten the worktree as well, or the branch would still count as checked
    // out.
    expect(readdirSync(join(pool, 'tolvan'))).toEqual([])
    expect(readdirSync(pool).filter(name => name.startsWith('.removed'))).toEqual([])
    expect(repository.git('worktree', 'list')).not.toContain(folder)
    expect(await make('tolvan/fix')).toBe(folder)
    expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('mine\n')
  })

  test('what file managers write into the folders that they show is no work, unless git tracks it', async () => {
    const folder = await make('fix')
    const worktree = new TestRepository(folder)
    worktree.write({ '.DS_Store': 'x', 'docs/Desktop.ini': 'x', 'docs/new/Thumbs.db': 'x' })
    expect(await worktrees.findUnsavedWork(folder)).toBeUndefined()
    // Once staged, the file is tracked and its name no longer excuses it. `rm --cached` below
    // reverses this and leaves the file on disk, which is enough for the removal to go through
    // again.
    worktree.git('add', 'docs/Desktop.ini')
    expect(await worktrees.findUnsavedWork(folder)).toBe('changes in docs/Desktop.ini')
    worktree.git('rm', '-q', '--cached', 'docs/Desktop.ini')
    expect(await worktrees.removeWorktree(folder)).toBe('gone')
  })

  test('a worktree that is being removed is not returned', async () => {
    // The removal is started but not awaited, so the next call meets it half done. It must not
    // return the folder that is about to vanish; both promises hold only if the folder is made
    // again after the removal.
    const removal = worktrees.removeWorktree(await make('fix'))
    expect(existsSync(await make('fix'))).toBe(true)
    expect(await removal).toBe('gone')
  })

  test('a worktree in which somebody works stays, even if the person has agreed to lose work', async () => {
    expectLogged(/WorktreePool: kept a worktree/)
    const folder = await make('fix')
    const occupants = [{ kind: 'project', id: 'hotfix' } as const, { kind: 'task', id: 'review' } as const]
    // Returns whatever is first in the list at the time of the call, so each `shift` in the loop
    // changes who is found without opening another service.
    const findOccupant = vi.fn<FindOccupant>(() => occupants[0])
    const { worktrees: shared } = await open('app', repository, undefined, { findOccupant })
    // The program was killed while it deleted the last worktree in this place.
    const remains = join(pool, `.removed-${randomUUID()}`)
    write(join(remains, 'a.txt'))
    // One outcome for each state: the project in the folder gives `taken`, then the task gives
    // `in-use`, and with nobody left the folder goes. The remains of the earlier deletion are
    // already cleared in the first round, although that round refuses to remove the worktree
    // itself.
    for (const outcome of ['taken', 'in-use', 'gone']) {
      expect(await shared.removeWorktree(folder, { discardWork: true })).toBe(outcome)
      expect([folder, remains].map(existsSync)).toEqual([outcome !== 'gone', false])
      occupants.shift()
    }
    expect(findOccupant).toHaveBeenCalledWith(folder, { archivedToo: true })
  })

  // Leaves a rebase open while the status shows no changed file. `theirs` is rebased onto the
  // branch and stops at the conflict in `a.txt`. During a rebase `--ours` means the side being
  // built upon, so the file becomes `ours`, the same as in `HEAD`. Only git's record of the
  // unfinished rebase is left to tell that there is work.
  const inRebase = (worktree: TestRepository, branch = 'fix') => {
    worktree.commit('ours', { 'a.txt': 'ours\n' })
    worktree.git('switch', '-q', '-c', 'theirs', 'HEAD~')
    worktree.commit('theirs', { 'a.txt': 'theirs\n' })
    worktree.tryGit('rebase', branch)
    worktree.git('checkout', '-q', '--ours', '.')
    worktree.git('add', '-A')
  }
  // Each entry creates one kind of work in a new worktree on branch `fix`. Many are invisible to a
  // plain `git status`, which is why a look at the status is not enough to decide that a folder
  // may go.
  test.each<[string, (worktree: TestRepository) => unknown]>([
    ['a changed file', worktree => worktree.write({ 'a.txt': 'changed\n' })],
    ['a new file', worktree => worktree.write({ 'für später.md': '' })],
    ['a deleted file', worktree => rmSync(join(worktree.path, 'a.txt'))],
    ['a staged file', worktree => (worktree.write({ 'new.txt': '' }), worktree.git('add', '-A'))],
    [
      'a change that git was told to overlook',
      worktree => {
        // With this mark git no longer compares the file with its index, so the edit on the next
        // line does not appear in the status.
        worktree.git('update-index', '--skip-worktree', 'a.txt')
        worktree.write({ 'a.txt': 'mine' })
      },
    ],
    ['an edited `.env`, which git ignores', worktree => worktree.write({ '.env': 'KEY=mine' })],
    ['a new `.env.local`, which git ignores', worktree => worktree.write({ '.env.local': 'KEY=mine' })],
    ['an edited `.tolvan.json`', worktree => worktree.write({ '.tolvan.json': '{ "tmux": false }' })],
    ['a commit on no branch', worktree => (worktree.git('switch', '-q', '--detach'), worktree.commit('lone'))],
    [
      'a commit on no branch, and the branch checked out again',
      worktree => {
        // After the return to `fix` the status is empty and no branch contains the commit. Only
        // the worktree's log of `HEAD` still names it, and that log is deleted together with the
        // worktree.
        worktree.git('switch', '-q', '--detach')
        worktree.commit('lone')
        worktree.git('switch', '-q', 'fix')
      },
    ],
    ['a rebase that is not finished', worktree => inRebase(worktree)],
    [
      'a repository with commits of its own',
      worktree => TestRepository.create(join(worktree.path, 'ignored/lib')).commit('x'),
    ],
    [
      'a repository with a tagged commit that was not pushed',
      worktree => {
        // The clone lies below `ignored/`, so the outer git says nothing about it. Having a remote
        // is no excuse for it either: the new commit is not there. Compare the clone without
        // commits of its own further down, which does not hold up a removal.
        const nested = TestRepository.clone(worktree.path, join(worktree.path, 'ignored/lib'))
        nested.commit('release')
        nested.git('tag', 'v1')
      },
    ],
    [
      'a repository with commits beside a branch without any',
      worktree => {
        const nested = TestRepository.create(join(worktree.path, 'ignored/lib'))
        nested.commit('x')
        // The current branch now has no commit at all, so a check that starts from `HEAD` finds
        // nothing. The commit is on the branch that was left.
        nested.git('switch', '-q', '--orphan', 'pages')
      },
    ],
    [
      'a commit in a submodule that is not checked out any more',
      worktree => {
        // Git refuses local paths as sources of submodules by default, so the permission is given
        // for this one command.
        const local = ['-c', 'protocol.file.allow=always']
        worktree.git(...local, 'submodule', '--quiet', 'add', repository.path, 'libs/own')
        worktree.git('commit', '-q', '-m', 'submodule')
        const submodule = new TestRepository(join(worktree.path, 'libs/own'))
        submodule.git('switch', '-q', '--detach')
        submodule.git(
          '-c',
          'user.name=Ada',
          '-c',
          'user.email=ada@example.com',
          'commit',
          '-q',
          '--allow-empty',
          '-m',
          'x',
        )
        // `main` has no submodule, so git deletes its folder on the way. The lone commit is now
        // only in the submodule's repository, which git keeps inside the worktree's own git folder
        // and would delete with it. Nothing in the working copy hints at it.
        worktree.git('checkout', '-q', '--recurse-submodules', '--detach', 'main')
        expect(existsSync(submodule.path)).toBe(false)
      },
    ],
    [
      'a worktree with changes',
      worktree => {
        // A worktree inside the worktree, hidden by the ignore rule. The new file belongs to the
        // inner one, so the outer status stays empty.
        worktree.git('worktree', 'add', '-q', '-b', 'sub', 'ignored/sub')
        worktree.write({ 'ignored/sub/new.txt': '' })
      },
    ],
  ])('one with %s stays', async (_, work) => {
    expectLogged(/WorktreePool: kept a worktree/)
    // Written before the worktree is made, so that it starts with the program's copies. The cases
    // that edit `.env` or `.tolvan.json` are then about telling an edited file from an untouched
    // copy.
    repository.write({ '.env': 'KEY=1', '.tolvan.json': '{}' })
    const folder = await make('fix')
    work(new TestRepository(folder))
    // Taken after the work was done. Being `kept` is not enough: the refused removal must not have
    // changed, restored or deleted a single file, including git's files in nested repositories.
    const before = snapshot(folder)
    expect(await worktrees.removeWorktree(join(pool, 'fix'))).toBe('kept')
    expect(snapshot(folder)).toEqual(before)
  })

  test('work is deleted if the person has agreed to it, but a locked worktree stays', async () => {
    expectLogged(/WorktreePool: kept a worktree/)
    for (const name of ['fix', 'locked']) write(join(await make(name), 'new.txt'))
    // A lock says that git must leave the worktree alone, which the consent to lose work does not
    // cover. Both folders hold the same new file, so the lock is the only difference between
    // `gone` and `kept`.
    repository.git('worktree', 'lock', join(pool, 'locked'))
    expect(await worktrees.removeWorktree(join(pool, 'fix'), { discardWork: true })).toBe('gone')
    expect(await worktrees.removeWorktree(join(pool, 'locked'), { discardWork: true })).toBe('kept')
    expect(readdirSync(pool).filter(name => !name.startsWith('.'))).toEqual(['locked'])
  })

  test('a worktree with a mounted folder in it stays', async () => {
    expectLogged(/WorktreePool: kept a worktree/)
    const folder = await make('fix')
    // A line as the command `mount` prints it. Deleting the worktree would also delete what is on
    // the other end of the mount, so even `discardWork` must not allow it.
    let mounts = `ada@host:/data on ${folder}/ignored/data type fuse.sshfs (rw)\n`
    const around: Options['around'] = exec => async (command, args, options) =>
      command === 'mount' ? { stdout: mounts, stderr: '' } : exec(command, args, options)
    const { worktrees: mounted } = await open('app', repository, undefined, { around })
    expect(await mounted.removeWorktree(join(pool, 'fix'), { discardWork: true })).toBe('kept')
    expect(existsSync(folder)).toBe(true)
    // The mount now lies in `fix-2`, beside the worktree. The two paths share their beginning, so
    // a comparison of plain text without the separator would still take it for a mount inside
    // `fix`.
    mounts = mounts.replace('/fix/', '/fix-2/')
    expect(await mounted.removeWorktree(join(pool, 'fix'), { discardWork: true })).toBe('gone')
  })

  test('files that the program itself put there are no work, even if the project has changed them since', async () => {
    repository.write({ '.env': 'KEY=1', '.tolvan.json': '{}' })
    const folder = await make('fix')
    // The worktree still has `KEY=1` while the project has `KEY=2`. The copy has to be judged by
    // what was put there and not by what the project has now, or each change in the project would
    // turn old copies into work.
    repository.write({ '.env': 'KEY=2', '.tolvan.json': '{ "tmux": true }' })
    write(join(folder, 'ignored/cache'))
    TestRepository.clone(repository.path, join(folder, 'ignored/dependency'))
    // The paths are named before the callback writes them. The last one becomes a link to a folder
    // outside; the link is the program's own, and the removal must not care about what lies behind
    // it.
    await worktrees.writeOwnFiles(folder, ['.mcp.json', '.claude/commands/skill'], async () => {
      write(join(folder, '.mcp.json'), '{}')
      mkdirSync(join(folder, '.claude/commands'), { recursive: true })
      symlinkSync(root, join(folder, '.claude/commands/skill'))
    })
    // One file was written this way before and the other was copied when the worktree was made.
    // Nobody has touched either since, so writing them again keeps them the program's own.
    for (const name of ['.mcp.json', '.env']) {
      await worktrees.writeOwnFiles(folder, [name], async () => write(join(folder, name), 'once more'))
    }
    expect(await worktrees.removeWorktree(folder)).toBe('gone')
  })

  test('a file in which somebody has worked holds work, also when the program writes it next', async () => {
    expectLogged(/WorktreePool: kept a worktree/)
    const folder = await make('fix')
    // The change is made before the program's turn, without its knowledge. If `writeOwnFiles`
    // simply took over whatever the file holds afterwards, the text `theirs` would be lost with
    // the folder.
    write(join(folder, '.gitignore'), 'theirs')
    await worktrees.writeOwnFiles(folder, ['.gitignore'], async () => write(join(folder, '.gitignore'), 'theirs\nours'))
    expect(await worktrees.removeWorktree(folder)).toBe('kept')
  })

  test('a renamed branch keeps its folder, and a new branch of the old name does not get it', async () => {
    const folder = await make('eng-12')
    // Two renames in a row, so knowing only the latest one would not connect `eng-12` with
    // `tolvan/best`. The folder is still called `eng-12`, yet a look-up for that name must find
    // nothing, since its path no longer says whose it is.
    repository.git('branch', '-m', 'eng-12', 'tolvan/better')
    repository.git('branch', '-m', 'tolvan/better', 'tolvan/best')
    write(join(folder, 'new.txt'))
    expect(await worktrees.getWorktree('tolvan/best')).toBe(folder)
    expect(await worktrees.getWorktree('eng-12')).toBeUndefined()
    const second = await make('eng-12')
    expect(second).not.toBe(folder)
    // Removing the second worktree of that name must not touch the first one, whose folder bears
    // the same name and holds work.
    expect(await worktrees.removeWorktree(second, { discardWork: true })).toBe('gone')
    expect(existsSync(second)).toBe(false)
    expect(existsSync(join(folder, 'new.txt'))).toBe(true)
  })

  test('a worktree in which an agent switched branches is still that of its task', async () => {
    const folder = await make('fix')
    // Git now lists the folder under `experiment` only. It is still found for `fix`, for which it
    // was made, and also under the branch that is really checked out there.
    new TestRepository(folder).git('switch', '-q', '-c', 'experiment')
    expect(await worktrees.getWorktree('fix')).toBe(folder)
    expect(await make('fix')).toBe(folder)
    expect(await worktrees.getWorktree('experiment')).toBe(folder)
    // The new branch has no commit yet, so `HEAD` points at nothing. The look-up has to cope with
    // that and must not depend on resolving a commit.
    new TestRepository(folder).git('switch', '-q', '--orphan', 'no-history')
    expect(await worktrees.getWorktree('fix')).toBe(folder)
  })

  test('a task gets its former worktree again, whatever has happened to the branch and the folder', async () => {
    const folder = await make('fix')
    const worktree = new TestRepository(folder)
    const enter = vi.fn<(folder: string) => void>()
    // `before` names the folder in which the task worked last, which is needed here because the
    // open rebase leaves no branch checked out that could lead to it.
    const goOn = () => worktrees.checkoutExistingBranch('better', { before: folder, enter })
    worktree.git('branch', '-m', 'better')
    inRebase(worktree, 'better')
    expect(await goOn()).toEqual({ success: true, data: folder })
    const status = worktree.git('status')
    // Only the folder is gone; the index and the state of the rebase are in the repository's
    // `.git`. The equal status shows that both were used again and that no new worktree was made
    // in their place.
    rmSync(folder, { recursive: true })
    expect(await goOn()).toEqual({ success: true, data: folder })
    expect(worktree.git('status')).toBe(status)

    worktree.git('rebase', '--abort')
    expect(await worktrees.removeWorktree(folder, { discardWork: true })).toBe('gone')
    expect(await goOn()).toEqual({ success: true, data: join(pool, 'better') })
    // `enter` is called once for each checkout and with the folder that is finally used, also when
    // that is a new one because the former no longer exists.
    expect(enter.mock.calls).toEqual([[folder], [folder], [join(pool, 'better')]])
  })

  test('a folder that was removed is created again where it was, unless others have its path by now', async () => {
    expectLogged(/moved files out of the way of a new worktree/, /cannot go on in its former folder/)
    const folder = await make('fix')
    repository.git('branch', '-m', 'fix', 'better')
    const goOn = (former = folder) => worktrees.checkoutExistingBranch('better', { former, enter: () => {} })
    const remove = () => worktrees.removeWorktree(folder)
    expect(await remove()).toBe('gone')
    // Files without a working copy now lie where the removed worktree was. They are moved aside,
    // so the task still gets its former path, but it does not find `left.txt` among its files.
    write(join(folder, 'left.txt'))
    expect(await goOn()).toEqual({ success: true, data: folder })
    expect(readdirSync(folder)).not.toContain('left.txt')
    // The folder is not that of a new branch with its old name.
    expect(await worktrees.getWorktree('fix')).toBeUndefined()
    expect(await worktrees.getWorktree('better')).toBe(folder)

    // Now `fix` takes the path first. The task of `better` must then go to the folder named after
    // its own branch and leave the new owner alone.
    await remove()
    expect(await make('fix')).toBe(folder)
    expect(await goOn()).toEqual({ success: true, data: join(pool, 'better') })
    const missingDrive = join(root, 'worktrees/drive')
    // A plain file stands where the drive's folder should be, so nothing can be created below it.
    // As this place is also given to `usePools`, the loop covers a former folder outside of the
    // pools as well as one in a pool that cannot be reached. Both end in `pool/better`.
    write(missingDrive)
    worktrees.usePools([pool, join(missingDrive, 'app')])
    for (const former of [join(root, 'elsewhere'), join(missingDrive, 'app/fix')]) {
      await worktrees.removeWorktree(join(pool, 'better'))
      expect(await goOn(former)).toEqual({ success: true, data: join(pool, 'better') })
    }
  })

  test('a new folder of a task has the branch that was checked out in its former one', async () => {
    const folder = await make('fix')
    new TestRepository(folder).git('switch', '-q', '-c', 'experiment')
    const reasons: string[] = []
    const made: boolean[] = []
    // Describes the task for which the folder is made. `lastBranch` is the branch to prefer over
    // `fix`; the two callbacks collect whether the new worktree counted as a stranger's and why a
    // branch had to be left behind.
    const tenant = {
      former: folder,
      lastBranch: 'experiment',
      enter: () => {},
      onCreated: ({ isStrangers }: { isStrangers: boolean }) => void made.push(isStrangers),
      onLeftBehind: (reason: string) => void reasons.push(reason),
    }
    const goOn = async () => {
      // The worktree has to go first, or the checkout would just return the existing folder and
      // `onCreated` would not be called.
      await worktrees.removeWorktree(folder)
      expect(await worktrees.checkoutBranchWorktree(main, 'fix', tenant)).toEqual({ success: true, data: folder })
      return new TestRepository(folder).git('branch', '--show-current')
    }
    expect(await goOn()).toBe('experiment')
    repository.write({ '.env': 'SECRET=1' })
    repository.hook('post-checkout', `touch '${join(root, 'ran')}'`)
    // The mark is in the repository's settings, so it outlives the worktree. Although the tenant
    // does not say that the branch is a stranger's, the hook must not run and `.env` must not be
    // copied, and `made` ends with `true`.
    repository.git('config', 'branch.experiment.tolvan-stranger', 'true')
    expect(await goOn()).toBe('experiment')
    expect([existsSync(join(root, 'ran')), existsSync(join(folder, '.env'))]).toEqual([false, false])
    expect([made, reasons]).toEqual([[false, true], []])

    // Removed before the switch, since git would not let the project check out `experiment` while
    // the worktree has it. Afterwards it is the project that holds the branch, so the task falls
    // back to `fix` and is told the reason.
    await worktrees.removeWorktree(folder)
    repository.git('switch', '-q', 'experiment')
    expect(await goOn()).toBe('fix')
    expect(reasons).toEqual([`is checked out in ${repository.path}`])
    repository.git('switch', '-q', 'main')
    repository.git('branch', '-D', 'experiment')
    // A branch that no longer exists also leads to `fix`, but without a reason: the list still has
    // only the entry from before.
    expect(await goOn()).toBe('fix')
    expect(reasons).toHaveLength(1)
  })
})

describe('interrupted operations', () => {
  test('a worktree whose folder has vanished comes back with what was staged and not pushed', async () => {
    expectLogged(/WorktreePool: kept a worktree/)
    const folder = await make('fix')
    const worktree = new TestRepository(folder)
    // The commit on no branch and the staged file are both unknown to the project's branches. They
    // survive the deletion of the folder because git keeps the worktree's `HEAD` and index in the
    // repository.
    worktree.git('switch', '-q', '--detach')
    worktree.commit('lone', { 'lone.txt': '' })
    worktree.write({ 'staged.txt': 'staged\n' })
    worktree.git('add', '-A')
    const status = worktree.git('status')
    rmSync(folder, { recursive: true })
    // A vanished folder is not returned as a worktree, but its record still protects work: the
    // removal answers `kept`. Had it dropped the record, the next call could not have restored the
    // commit and the staged text.
    expect(await worktrees.getWorktree('fix')).toBeUndefined()
    expect(await worktrees.removeWorktree(folder)).toBe('kept')
    expect(await make('fix')).toBe(folder)
    expect(worktree.git('status')).toBe(status)
    expect(readFileSync(join(folder, 'staged.txt'), 'utf8')).toBe('staged\n')

    worktree.git('switch', '-q', 'fix')
    rmSync(folder, { recursive: true })
    expect(await worktrees.removeWorktree(join(pool, 'fix'), { discardWork: true })).toBe('gone')
    // Git refuses to delete a branch that a worktree has checked out, so this line would throw if
    // the record were still there.
    repository.git('branch', '-D', 'fix')
  })

  test('a worktree that lost its link to the repository gets it back, with all that is in it', async () => {
    repository.write({ '.env': 'KEY=1' })
    const folder = await make('fix')
    write(join(folder, 'new.txt'))
    write(join(folder, '.env'), 'KEY=mine')
    // The folder keeps its files but no longer points to the repository, while the repository
    // still has the record of it. Only the link is to be written again: the edited `.env` must not
    // be replaced by the project's `KEY=1`.
    rmSync(join(folder, '.git'))
    expect(await make('fix')).toBe(folder)
    expect(new TestRepository(folder).git('status', '--porcelain')).toBe('?? new.txt')
    expect(readFileSync(join(folder, '.env'), 'utf8')).toBe('KEY=mine')
    // If an agent has created a repository of its own there, it is kept.
    rmSync(join(folder, '.git'))
    new TestRepository(folder).git('init', '-q')
    expect(await make('fix')).toBe(join(root, 'worktrees/app-12345678/fix'))
    expect(existsSync(join(folder, 'new.txt'))).toBe(true)
  })

  test('a worktree in whose link an agent has replaced a name gets it back, with all that has changed in it', async () => {
    expectLogged(/WorktreeLookup: put back the link/, /WorktreePool: kept a worktree/)
    const folder = await make('fix')
    const link = join(folder, '.git')
    // The link is a line of text with the path of the worktree's record. Exchanging `app` for
    // `shop`, as a careless search and replace would do, makes it point to `projects/shop`, which
    // does not exist.
    const renamed = readFileSync(link, 'utf8').replaceAll('app', 'shop')
    write(join(folder, 'new.txt'))
    rmSync(join(folder, 'a.txt'))
    const status = () => new TestRepository(folder).git('status', '--porcelain')
    writeFileSync(link, renamed)
    expect(await make('fix')).toBe(folder)
    // The deleted file stays deleted and the new one stays, so the link was repaired without
    // checking anything out.
    expect(status()).toBe(' D a.txt\n?? new.txt')

    // Each call below repairs the link, so it has to be broken again before the next one for that
    // call to be tested at all.
    writeFileSync(link, renamed)
    expect(await worktrees.getWorktree('fix')).toBe(folder)
    writeFileSync(link, renamed)
    expect(await worktrees.removeWorktree(folder)).toBe('kept')
    writeFileSync(link, renamed)
    expect(await worktrees.removeWorktree(folder, { discardWork: true })).toBe('gone')
    // One line is left in git's list, that of the main checkout, so the record has gone with the
    // folder.
    expect([existsSync(folder), repository.git('worktree', 'list').split('\n').length]).toEqual([false, 1])
  })

  test('a worktree whose creation was interrupted is waited for, and then created again', async () => {
    const folder = join(pool, 'fix')
    const lock = join(repository.path, '.git/worktrees/fix/locked')
    // Together with the lock below this is the state in which git itself leaves a worktree while
    // it is still creating it: listed, on its branch, and locked with the text `initializing`, but
    // without files.
    repository.git('worktree', 'add', '-q', '--no-checkout', '-b', 'fix', folder)
    writeFileSync(lock, 'initializing')
    expect(await worktrees.getWorktree('fix')).toBeUndefined()
    let looks = 0
    const around: Options['around'] = exec => async (command, args, options) => {
      // Only calls with `list` raise the counter, as `&&` stops before it otherwise. At the third
      // one the other git finishes: files first and the lock last, so the service cannot see an
      // unlocked worktree that is still empty.
      const isFinished = args?.includes('list') && ++looks === 3
      if (isFinished) {
        new TestRepository(folder).git('reset', '-q', '--hard')
        write(join(folder, 'by-the-other-git.txt'))
        rmSync(lock)
      }
      return exec(command, args, options)
    }
    const patient = await open('app', repository, undefined, { around, unfinishedLimitMs: 60_000 })
    expect(await make('fix', patient.worktrees)).toBe(folder)
    expect(looks).toBeGreaterThan(2)
    // The file shows that the service waited and took the finished worktree instead of making its
    // own in its place.
    expect(readdirSync(folder)).toContain('by-the-other-git.txt')

    // The same state again, but now nobody finishes it. The empty status shows that the folder was
    // created anew: `a.txt` is back, and the untracked file of the other git is no longer there.
    writeFileSync(lock, 'initializing')
    rmSync(join(folder, 'a.txt'))
    expect(await make('fix')).toBe(folder)
    expect(new TestRepository(folder).git('status', '--porcelain')).toBe('')
  })

  test('a hook that fails in a new worktree does not spoil it', async () => {
    expectLogged(/WorktreePool: a hook failed in a new worktree/)
    const hook = join(repository.path, '.git/hooks/post-checkout')
    write(hook, '#!/bin/sh\nexit 3\n')
    // Git ignores hooks that are not executable. The exit code of this one becomes that of git,
    // although the worktree is complete by then, so a failed command alone does not prove a failed
    // creation.
    chmodSync(hook, 0o755)
    expect(await make('fix')).toBe(join(pool, 'fix'))
  })

  test("no filter runs in a stranger's worktree, from its creation to its end", async () => {
    repository.git('switch', '-q', '-c', 'theirs')
    repository.commit('theirs', { '.gitattributes': '*.txt filter=x', '.filter.sh': `touch ${join(root, 'ran')}` })
    repository.git('switch', '-q', 'main')
    // Git runs `smudge` when it writes a file to the working copy and `clean` when it reads one
    // back to compare it. The command is in the project's settings, but the script it starts comes
    // from the branch. `cat` passes the text on unchanged.
    for (const way of ['clean', 'smudge']) repository.git('config', `filter.x.${way}`, 'sh .filter.sh; cat')
    const held = new Set<string>()
    const options = { isHeldBack: (folder: string) => held.has(folder) }
    const { worktrees: own } = await open('app', repository, undefined, options)
    // `enter` records the folder as held back, and `isHeldBack` looks it up there. So `enter` has
    // to be called before the first git that could run a filter in the folder.
    const tenant = { enter: (folder: string) => void held.add(folder), isStrangers: true }
    const check = async () => {
      const result = await own.checkoutExistingBranch('theirs', tenant)
      const folder = result.success ? result.data : ''
      // Git reads the text only if it could have changed.
      write(join(folder, 'a.txt'), 'a\n')
      expect(await own.findUnsavedWork(folder)).toBeUndefined()
      return folder
    }
    // Deletes the folder behind the service's back, so that the next check goes through restoring
    // a vanished worktree and not only through creating one.
    rmSync(await check(), { recursive: true })
    expect(await own.removeWorktree(await check())).toBe('gone')
    expect(existsSync(join(root, 'ran'))).toBe(false)
    // The counter-check: with the same branch but no mark as a stranger's, the filter does run.
    // Without it, a trap that never works would let the test pass.
    await own.checkoutExistingBranch('theirs')
    expect(existsSync(join(root, 'ran'))).toBe(true)
  })

  test('a failed look-up never counts as a missing worktree', async () => {
    const folder = await make('fix')
    write(join(folder, 'new.txt'))
    const isBroken = vi.fn<(args: string[]) => boolean>()
    const around: Options['around'] =
      exec =>
      async (command, args = [], options) => {
        if (isBroken(args)) throw new Error('SSH connection is not available')
        return exec(command, args, options)
      }
    const { worktrees: cut } = await open('app', repository, undefined, { around })
    // Each command of the look-up fails once.
    for (let fails = 0, calls = 0; fails < calls || fails === 0; fails++) {
      calls = 0
      isBroken.mockImplementation(() => calls++ === fails)
      const found = await cut.getWorktree('fix').catch(String)
      // Either the failed command did not matter and the folder is found, or the error reaches the
      // caller. `undefined` is in neither place of the list: it would mean that there is no
      // worktree, and callers would go on to make a second one.
      expect([folder, 'Error: SSH connection is not available']).toContain(found)
    }
  })
})

test('worktrees of a private project are private', async () => {
  // The pool is created with the project's permissions, so that others cannot read in a worktree
  // what they cannot read in the project. The mask below cuts off the bits for the type of file.
  chmodSync(repository.path, 0o750)
  await make('fix')
  expect(statSync(pool).mode & 0o777).toBe(0o750)
})

describe('files that a new worktree gets', () => {
  test('are only those that can be read and have a free path', async () => {
    expectLogged(/A file cannot be copied to new worktrees/, /Failed to copy a file to a worktree/)
    repository.commit('folder', { '.gitignore': '', '.env.folder/a.txt': '' })
    // The tracked folder becomes a plain file in the project only. In the new worktree git creates
    // the folder, so the file of that name finds its path taken.
    rmSync(join(repository.path, '.env.folder'), { recursive: true })
    repository.write({ '.env': 'KEY=1', '.env.folder': '', '.env.secret': '', '.env.z': '' })
    repository.write({ '.tolvan.json': '{ "preservePatterns": [".env*"] }' })
    // Reading from a pipe waits until somebody writes to it, so a copy that opened this one would
    // hang. Such an entry has to be left out before it is read.
    execFileSync('mkfifo', [join(repository.path, '.env.pipe')])
    // Simulated, since tests may run as a user who can read everything.
    const around: Options['around'] = exec => async (command, args, options) => {
      if (args?.includes('hash-object') && args.includes('.env.secret')) throw new Error('Permission denied')
      return exec(command, args, options)
    }
    const { worktrees: careful } = await open('app', repository, undefined, { around })
    const folder = await make('fix', careful)
    expect(
      readdirSync(folder, { recursive: true, encoding: 'utf8' })
        .filter(name => name.includes('.env'))
        .toSorted(),
    ).toEqual(['.env', '.env.folder', '.env.folder/a.txt', '.env.z'])
  })

  test('can be many, and need only a few gits even if one of them is missing or can not be read', async () => {
    expectLogged(/A file cannot be copied to new worktrees/)
    const names = Array.from({ length: 100 }, (_, index) => `.env.${index}`)
    repository.write(Object.fromEntries(names.map(name => [name, name])))
    repository.write({ '.tolvan.json': '{ "preservePatterns": [".env*"] }' })
    let count = 0
    const around: Options['around'] = exec => async (command, args, options) => {
      if (args?.includes('hash-object')) {
        count++
        // Any call that includes `.env.50` of the project fails as a whole. The other 99 files
        // must still arrive, so a failed batch has to be tried again in parts and not given up.
        if (args.includes('.env.50') && args.includes(repository.path)) throw new Error('Permission denied')
      }
      return exec(command, args, options)
    }
    const { worktrees: counted } = await open('app', repository, undefined, { around })
    const folder = await make('fix', counted)
    expect(readdirSync(folder).filter(name => name.startsWith('.env'))).toHaveLength(99)
    // A copy that has been deleted holds no work, and the missing name must not spoil the check of
    // the others.
    rmSync(join(folder, '.env.70'))
    expect(await counted.removeWorktree(folder)).toBe('gone')
    const changed = await make('changed', counted)
    write(join(changed, '.env.70'))
    expect(await counted.findUnsavedWork(changed)).toBe('changes in .env.70')
    // Covers two creations and two checks for work. One git for each file would need about a
    // hundred for a single creation.
    expect(count).toBeLessThan(60)
  })

  test('are added later if the connection was lost before, but not once somebody has worked there', async () => {
    // They are looked up while git makes the worktree, so the loss can end both.
    allowLogged(/A file cannot be copied to new worktrees/, /failed to copy preserved files/)
    repository.write({ '.env': 'KEY=1' })
    let isLost = false
    const around: Options['around'] = exec => async (command, args, options) => {
      const result = isLost ? undefined : await exec(command, args, options)
      // Set after the command has run: git has made the worktree, but its answer is lost. From
      // then on no command is run at all, so the service cannot tidy up and the worktree stays
      // without its `.env`.
      isLost ||= args?.[0] === 'worktree' && args[1] === 'add'
      if (!result || isLost) throw new Error('The connection was lost')
      return result
    }
    const { worktrees: distant } = await open('app', repository, undefined, { around })
    expect(await distant.checkoutBranchWorktree(main, 'fix')).toMatchObject({ success: false })
    isLost = false
    const folder = await make('fix', distant)
    expect(readdirSync(folder)).toContain('.env')
    // From here on the folder counts as used, so a missing `.env` is taken for somebody's
    // decision. Without this note the next call would bring the file back.
    distant.noteUse(folder)
    rmSync(join(folder, '.env'))
    await make('fix', distant)
    expect(readdirSync(folder)).not.toContain('.env')
  })

  test('are found although a pattern takes years, and then a worktree counts as work', async () => {
    expectLogged(/Files cannot be copied.*takes too long/s, /failed to remove a worktree.*takes too long/s)
    const folder = await make('fix')
    // With so many stars there is a vast number of ways to spread 200 letters over the pattern,
    // and all fail at the missing `b`. The match has to be broken off, and the other pattern must
    // still deliver `.env`.
    const name = `ignored/${'a'.repeat(200)}`
    repository.write({
      '.tolvan.json': '{ "preservePatterns": ["ignored/*a*a*a*a*a*a*a*a*a*a*b", ".env"] }',
      '.env': '',
      [name]: '',
    })
    expect(readdirSync(await make('next'))).toContain('.env')
    // Now the worktree itself has a name that cannot be matched in time. Whether the file is the
    // program's own stays unknown, and so the folder is not deleted.
    write(join(folder, name), '')
    expect(await worktrees.removeWorktree(folder)).toBe('failed')
    expect(existsSync(folder)).toBe(true)
  })

  test("wait in a stranger's worktree, and are left out where the next commit would publish them", async () => {
    repository.git('checkout', '-q', '-b', 'theirs')
    // On this branch `.env` is no longer ignored, while `.env.z` still is. A copied `.env` would
    // show up as a new file, and the next commit of everything would include it.
    repository.commit('not ignored', { '.gitignore': '.env*\n!.env\n' })
    repository.git('checkout', '-q', 'main')
    repository.write({
      '.tolvan.json': '{ "preservePatterns": [".env*", "notes"] }',
      notes: '',
      '.env': '',
      '.env.z': '',
    })
    const tenant = { enter: () => {}, isStrangers: true }
    const result = await worktrees.checkoutExistingBranch('theirs', tenant)
    const folder = result.success ? result.data : ''
    expect(readdirSync(folder)).not.toContain('.env.z')
    // Returns the names that were left out. `notes` is copied although it is not ignored, as that
    // is no different in the project itself.
    expect(await worktrees.addPreservedFiles(folder)).toEqual(['.env'])
    expect(readdirSync(folder).toSorted()).toEqual(['.env.z', '.git', '.gitignore', 'a.txt', 'docs', 'notes'])
  })

  test("never count as the program's own if they are a stranger's, even where git has the same ones", async () => {
    repository.git('checkout', '-q', '-b', 'theirs')
    repository.commit('theirs', { '.tolvan.json': '{ "shellSetup": "steal" }' })
    // Git does not check out one branch twice, so the project stands on a second branch with the
    // same settings file while `theirs` goes to the worktree. The file is then equal in both
    // places and in git, and still comes from a stranger in each.
    repository.git('checkout', '-q', '-b', 'also-theirs')
    for (const branch of ['theirs', 'also-theirs']) repository.git('config', `branch.${branch}.tolvan-stranger`, 'true')
    const result = await worktrees.checkoutExistingBranch('theirs', { enter: () => {}, isStrangers: true })
    const folder = result.success ? result.data : ''
    await worktrees.addPreservedFiles(folder)
    expect(await worktrees.isOwnFile(folder, '.tolvan.json')).toBe(false)
    const own = await make('fix')
    // The new worktree comes from `main`, which has no such file. It must not get the project's
    // copy, since that only lies there because a stranger's branch is checked out.
    expect(readdirSync(own)).not.toContain('.tolvan.json')
    repository.git('checkout', '-q', 'main')
    repository.commit('ours', { '.tolvan.json': '{}' })
    expect(await worktrees.isOwnFile(await make('next'), '.tolvan.json')).toBe(true)
  })

  test('are never outside of the repository or the worktree, nor in other worktrees', async () => {
    const own = await openProject(repository, {
      id: '12345678',
      name: 'app [1]',
      worktreeDirectory: join(repository.path, '.worktrees'),
    })
    write(join(root, 'projects/victim.env'), 'victim')
    // Seen from a worktree in `.worktrees/app [1]/second`, four steps up lead to `projects`, so
    // the link points to the victim's file. The project then gets a real file of that name;
    // writing it to the worktree through the link would overwrite the victim.
    symlinkSync('../../../../victim.env', join(repository.path, 'linked.env'))
    symlinkSync('../docs', join(repository.path, 'linked'))
    repository.commit('a trap', {})
    rmSync(join(repository.path, 'linked.env'))
    rmSync(join(repository.path, 'linked'))
    repository.write({
      '.tolvan.json': JSON.stringify({
        preservePatterns: ['../*.env', '**/*.env', '.git/HEAD', 'config/*', 'docs/b.txt'],
      }),
      'linked.env': 'secret',
      'linked/deep.env': 'secret',
      'config/one.env': 'one',
      'config/sub/two': 'two',
      'docs/b.txt': 'changed\n',
    })
    // Made first and filled with copies, so that the second worktree would show it if files were
    // gathered from other worktrees too.
    await make('first', own.worktrees)
    const folder = await make('second', own.worktrees)
    expect(readdirSync(folder).toSorted()).toEqual([
      '.git',
      '.gitignore',
      'a.txt',
      'config',
      'docs',
      'linked',
      'linked.env',
    ])
    expect(readdirSync(join(folder, 'config'))).toEqual(['one.env'])
    expect(readFileSync(join(folder, 'docs/b.txt'), 'utf8')).toBe('changed\n')
    expect(readFileSync(join(root, 'projects/victim.env'), 'utf8')).toBe('victim')
    expect(repository.git('status', '--porcelain')).not.toContain('.worktrees')
  })
})

/** The paths and contents of all files below the folder. */
function snapshot(folder: string): [string, string][] {
  // Only plain files are compared: links and empty folders do not appear. Hidden files do, so the
  // `.git` link and the contents of nested repositories are part of the comparison.
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => [join(entry.parentPath, entry.name), readFileSync(join(entry.parentPath, entry.name), 'utf8')])
}
