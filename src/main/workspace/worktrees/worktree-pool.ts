import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'

import { log } from '../../core/log/index.ts'
import { ExecError, withoutHooks, type ExecOptions } from '../../host/exec/index.ts'
import { setUpstream, type GitRunner } from '../git/index.ts'
import type { FileLookup, Tools } from './file-lookup.ts'
import { noteRenaming } from './head-log.ts'
import { OwnFiles } from './own-files.ts'
import type { Pools } from './pools.ts'
import { inTurn } from './turns.ts'
import { findUnsavedWork } from './unsaved-work.ts'
import type { WorktreeHost } from './worktree-host.ts'
import {
  isUnfinished,
  WorktreeLookup,
  type KnownWorktrees,
  type PlaceInPool,
  type PooledWorktree,
} from './worktree-lookup.ts'

/** How often to check whether another git has finished creating a worktree. */
const POLL_MS = 250

// Folders in the pool that belong to no branch. No part of a branch's name can begin with a dot.
const LEFT_OVER = '.left-over-'
const REMOVED = '.removed-'
const REMOVED_NAME = /^\.removed-[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/

interface PoolOptions {
  /** The project's main checkout. */
  repoPath: string
  pools: Pools
  findOccupant: FindOccupant
  /** How long to wait for a worktree that another git seems to be making. */
  unfinishedLimitMs: number
}

interface NewBranch {
  /** The full name of the reference from which it starts. */
  start: string
  track: boolean
}

export interface Addition {
  known: KnownWorktrees
  /** The branch to check out. */
  checkout: string
  /** Present if that does not exist yet. */
  newBranch?: NewBranch
  /** The worktree of the task, with all links resolved. */
  before?: string
  /** A path that the new worktree gets if it is in a pool and free. */
  former?: string
  /** Called with the folder, with all links resolved, before anything is created there. */
  enter: (folder: string) => void
  /** For a stranger's branch, git runs neither hooks nor filters in the new worktree. */
  isStrangers: boolean
  /** Awaited before anything is created. */
  beforehand: Promise<unknown>
  /** Called when git has started, since starting another program before would delay git. Must not fail. */
  meanwhile: () => Promise<unknown>
}

interface Removal {
  /** The person has agreed to lose the work in it. */
  discardWork: boolean
  /** Files that count as work even if git ignores them. */
  preservePatterns: string[]
  /** How many projects had been deleted when the removal began. */
  deletedBefore?: number
}

export type RemovalOutcome =
  /** Also returned when there was nothing to remove. */
  | 'gone'
  /** A task works there. */
  | 'in-use'
  /** The worktree holds work, or somebody has locked it. */
  | 'kept'
  /** The folder is a project of its own by now, or not a worktree of this one. */
  | 'taken'

interface Taking {
  outcome: RemovalOutcome
  /** Why the worktree was kept. */
  reason?: string
  /** Where its files are until `deleteTaken` has deleted them. */
  remains?: string
}

/** Somebody who works in a folder, or in one that would be deleted with it. */
export interface Occupant {
  kind: 'task' | 'project'
  id: string
}

/**
 * Archived tasks count when the person has agreed to lose another task's work, since their work may be in the same
 * folder. So do the tasks of projects that were deleted since there had been `deletedBefore` deletions.
 */
export type FindOccupant = (
  folder: string,
  options: { archivedToo: boolean; deletedBefore?: number },
) => Occupant | undefined

/** What is at the path where a branch's worktree belongs. */
type Place =
  | 'free'
  /** Files that are part of no working copy. */
  | 'left-over'
  /** Somebody else's folder, or a folder inside one. */
  | 'taken'

/**
 * Manages the folders of a project's worktrees: one for each branch, in the pool's folder or, if that belongs to
 * somebody else, in a second one beside it.
 *
 * Other projects, agents and the person may put anything there. A working copy that is not a worktree of this very
 * repository is never moved or removed. A worktree is only removed on request, and if no work would be lost.
 */
export class WorktreePool {
  readonly #tools: Tools
  readonly #git: GitRunner
  readonly #files: FileLookup
  readonly #host: WorktreeHost
  readonly #lookup: WorktreeLookup
  readonly #pools: Pools
  readonly #findOccupant: FindOccupant
  readonly #repoPath: string
  readonly #unfinishedLimitMs: number

  constructor(tools: Tools, lookup: WorktreeLookup, { repoPath, pools, findOccupant, unfinishedLimitMs }: PoolOptions) {
    this.#tools = tools
    this.#git = tools.git
    this.#files = tools.files
    this.#host = tools.host
    this.#lookup = lookup
    this.#pools = pools
    this.#findOccupant = findOccupant
    this.#repoPath = repoPath
    this.#unfinishedLimitMs = unfinishedLimitMs
  }

  /**
   * Reads git's list of worktrees, but waits while another git is still creating the worktree of this branch or folder.
   * One whose creation was interrupted is deleted, since nobody has used it yet.
   */
  async readSettled({ branch, folder }: { branch?: string; folder?: string }): Promise<KnownWorktrees> {
    const deadline = performance.now() + this.#unfinishedLimitMs
    for (;;) {
      const known = await this.#lookup.read()
      const unfinished = known.pooled.find(
        ({ record, name }) => isUnfinished(record) && (name === branch || record.path === folder),
      )
      if (!unfinished) return known
      if (performance.now() < deadline) await wait(POLL_MS)
      else await this.#moveAway(unfinished.folder)
    }
  }

  /**
   * Creates the worktree of a task with this branch, while the branch to check out is not in any other. If git still
   * knows a worktree whose folder was deleted, that one is restored with its staged changes, and `isNew` is false.
   */
  async add(branch: string, addition: Addition): Promise<{ folder: string; isNew: boolean }> {
    const { enter } = addition
    const lost = await this.#findLost(addition)
    if (lost) {
      enter(lost.record.path)
      await this.#revive(lost.folder, addition)
      return { folder: lost.folder, isNew: false }
    }
    const { current } = this.#pools
    const former = await this.#findFormer(addition)
    for (const choice of [former, ...current.map(pool => ({ pool, name: branch }))]) {
      if (!choice) continue
      const { pool, name } = choice
      const folder = this.#files.paths.join(pool, name)
      const mayHoldOthers = choice !== former && pool === current[0]
      const [{ place, realPath }, around, holdsOthers] = await Promise.all([
        this.#lookAt(folder, addition.known),
        this.#lookAround(folder, pool),
        mayHoldOthers && this.#holdsOthers(pool, addition.known),
      ])
      if (place === 'taken' || around === 'elsewhere' || holdsOthers) continue
      enter(realPath)
      if (place === 'left-over') await this.#setAside(folder, pool, name)
      await addition.beforehand
      if (around === 'missing') await this.#makeAround(folder, pool)
      await this.#addAt(folder, addition)
      // Otherwise it would pass for the worktree of a new branch with the old name.
      if (name !== branch) {
        await noteRenaming(this.#git, folder, { from: name, to: branch, options: withoutHooks(this.#tools.ctx) })
      }
      return { folder, isNew: true }
    }
    throw new Error(`The folders for worktrees of "${branch}" hold something else: ${current.join(', ')}`)
  }

  /**
   * Takes a worktree out of the pool. `deleteTaken` then deletes its files. A worktree in which others work is kept,
   * and so is one with work, unless the person has agreed to lose it.
   */
  async take(folder: string, removal: Removal): Promise<Taking> {
    // It was taken before, but its files could not be deleted.
    if (REMOVED_NAME.test(this.#files.paths.basename(folder))) return { outcome: 'gone', remains: folder }
    const realPath = await this.#files.realPath(folder)
    const { pooled } = await this.readSettled({ folder: realPath })
    const found = pooled.find(({ record }) => record.path === realPath)
    if (!found) return { outcome: (await this.#files.exists(realPath)) ? 'taken' : 'gone' }
    const reason = await this.#reasonToKeep(found, removal)
    // Checked last, since the search for work takes some time.
    const { discardWork: archivedToo, deletedBefore } = removal
    const occupant = this.#findOccupant(realPath, { archivedToo, deletedBefore })
    if (!occupant && reason === undefined) {
      return { outcome: 'gone', remains: await this.#moveAway(found.folder) }
    }
    log.warn('WorktreePool: kept a worktree', { folder, reason, occupant })
    if (!occupant) return { outcome: 'kept', reason }
    return { outcome: occupant.kind === 'task' ? 'in-use' : 'taken' }
  }

  /**
   * Deletes the worktrees that were taken out of the pool, also those of an earlier run that was interrupted. Returns the
   * folders that could not be deleted, each with the reason.
   */
  async deleteTaken(): Promise<Map<string, string>> {
    const failures = new Map<string, string>()
    for (const pool of this.#pools.all) {
      await inTurn(`${this.#host.machine}:${pool}:${REMOVED}`, async () => {
        if (!(await this.#files.exists(pool))) return
        const names = await this.#host.globAbsolute(`${REMOVED}*`, { cwd: pool, dot: true })
        for (const name of names.filter(item => REMOVED_NAME.test(item))) {
          const folder = this.#files.paths.join(pool, name)
          const result = await this.#host.removeAbsolute(folder, { recursive: true })
          if (result.success) continue
          log.warn('WorktreePool: failed to delete a removed worktree', { name, ...result })
          failures.set(folder, result.error)
        }
      })
    }
    return failures
  }

  /** The files that the program itself has put into the worktrees of this pool. */
  ownFiles(folder: string): OwnFiles {
    return new OwnFiles(this.#tools, this.#poolAround(folder))
  }

  #poolAround(folder: string): string {
    const { all, current } = this.#pools
    return all.find(pool => folder.startsWith(pool + this.#files.paths.sep)) ?? current[0]
  }

  /** The place of the task's former folder, unless others work there by now. */
  async #findFormer({ former, before }: Addition): Promise<PlaceInPool | undefined> {
    if (former === undefined) return undefined
    const isOthers = former !== before && this.#findOccupant(former, { archivedToo: true }) !== undefined
    return isOthers ? undefined : this.#lookup.placeInPool(former)
  }

  /** Finds a worktree that git knows, but whose folder or `.git` file was deleted. */
  async #findLost({ known: { pooled }, before, checkout }: Addition): Promise<PooledWorktree | undefined> {
    const isBefore = ({ record }: PooledWorktree) => record.path === before
    for (const worktree of [...pooled.filter(isBefore), ...pooled.filter(item => !isBefore(item))]) {
      const { record, name, folder } = worktree
      if (!isBefore(worktree) && (record.branch ?? name) !== checkout) continue
      if (record.locked === undefined && !(await this.#isInWorkingCopy(folder))) return worktree
    }
    return undefined
  }

  async #lookAt(folder: string, { records }: KnownWorktrees): Promise<{ place: Place; realPath: string }> {
    const [realPath, isThere, isInWorkingCopy] = await Promise.all([
      this.#files.realPath(folder),
      this.#files.exists(folder),
      this.#isInWorkingCopy(folder),
    ])
    if (isInWorkingCopy || records.some(({ path }) => path === realPath)) return { place: 'taken', realPath }
    if (!isThere) return { place: 'free', realPath }
    const isOthers = (await this.#host.workingCopiesIn(folder)).length > 0
    return { place: isOthers ? 'taken' : 'left-over', realPath }
  }

  /** What is in the place of the folder around a new worktree. Nothing is made where a link leads out of the pool. */
  async #lookAround(folder: string, pool: string): Promise<'there' | 'missing' | 'elsewhere'> {
    const { dirname, relative, isAbsolute } = this.#files.paths
    const parent = dirname(folder)
    const [isThere, real, realPool] = await Promise.all([
      this.#files.exists(parent),
      this.#files.realPath(parent),
      this.#files.realPath(pool),
    ])
    const inside = relative(realPool, real)
    if (inside.startsWith('..') || isAbsolute(inside)) return 'elsewhere'
    return isThere ? 'there' : 'missing'
  }

  /** Whether the folder, the pool or a folder between them is somebody's working copy. */
  async #isInWorkingCopy(folder: string): Promise<boolean> {
    const { dirname } = this.#files.paths
    const end = dirname(this.#poolAround(folder))
    const around: string[] = []
    for (let each = folder; each !== end; each = dirname(each)) around.push(each)
    return (await Promise.all(around.map(each => this.#lookup.hasGitEntry(each)))).includes(true)
  }

  /** Whether the pool already belongs to another project of the same name. */
  async #holdsOthers(pool: string, { records }: KnownWorktrees): Promise<boolean> {
    const [real, found] = await Promise.all([this.#files.realPath(pool), this.#host.workingCopiesIn(pool)])
    const ours = new Set(records.map(({ path }) => path))
    return found.some(folder => !ours.has(folder) && !this.#files.paths.relative(real, folder).startsWith(REMOVED))
  }

  async #makeAround(folder: string, pool: string): Promise<void> {
    const [isThere, project] = await Promise.all([this.#files.exists(pool), this.#host.statAbsolute(this.#repoPath)])
    await this.#host.mkdirAbsolute(this.#files.paths.dirname(folder))
    // Some SSH hosts do not send the mode.
    if (isThere || !project?.mode) return
    // Worktrees hold the same files as the project, so nobody may read them who can't read its folder.
    const permissions = ((project.mode & 0o777) | 0o700).toString(8)
    await this.#tools.ctx.exec('chmod', [permissions, pool]).catch((error: unknown) => {
      // Windows has no such command.
      if (!(error instanceof ExecError)) throw error
    })
  }

  async #addAt(folder: string, addition: Addition): Promise<void> {
    const { known, checkout: branch, newBranch, meanwhile } = addition
    // Git refuses a branch if it knows a worktree for it, even if that folder was deleted or belongs to another
    // repository.
    const withBranch = known.records.filter(record => record.branch === branch)
    const force = withBranch.length > 0 && !withBranch.some(isUnfinished) ? ['--force'] : []
    const what = newBranch
      ? ['--no-track', '-b', branch, '--', folder, newBranch.start]
      : [...force, '--', folder, branch]
    try {
      const adding = this.#git(['worktree', 'add', ...what], whatRuns(addition))
      void meanwhile()
      await adding
    } catch (error) {
      // The repository's own hook runs last. If it fails, git reports a failure although the worktree is complete.
      const real = await this.#files.realPath(folder)
      const made = (await this.#lookup.read()).records.find(({ path }) => path === real)
      if (!made || made.locked !== undefined) throw error
      log.warn('WorktreePool: a hook failed in a new worktree', { folder, error: String(error) })
    }
    // Done separately, since git would fail to create the worktree while another git writes the repository's settings.
    if (newBranch?.track) await setUpstream(this.#git, branch, newBranch.start)
  }

  async #revive(folder: string, addition: Addition): Promise<void> {
    // `git worktree repair` would change all folders that git lists, even those that belong to other repositories by
    // now.
    const gitFolder = await this.#lookup.gitFolderOf(folder)
    await this.#host.mkdirAbsolute(folder)
    const git = (...args: string[]) =>
      this.#git(['-C', folder, `--git-dir=${gitFolder}`, `--work-tree=${folder}`, ...args], whatRuns(addition))
    // Git keeps the files that exist, but reports each of them as an error.
    await git('checkout-index', '--all', '--index', '--quiet').catch(() => undefined)
    const { stdout } = await git('diff-files', '--name-only', '--diff-filter=D')
    if (stdout !== '') throw new Error(`Some files of ${folder} could not be restored: ${stdout}`)
    // Written last. Otherwise an interrupted restore would look like a worktree in which somebody has deleted files.
    await this.#host.addLinesAbsolute(this.#files.paths.join(folder, '.git'), [`gitdir: ${gitFolder}`])
  }

  /** Moves files out of the way instead of deleting them, since somebody may still want them. */
  async #setAside(folder: string, pool: string, branch: string): Promise<void> {
    const aside = this.#files.paths.join(pool, `${LEFT_OVER}${branch.replaceAll('/', '-')}-${randomUUID().slice(0, 8)}`)
    await this.#host.renameAbsolute(folder, aside)
    log.warn('WorktreePool: moved files out of the way of a new worktree', { from: folder, to: aside })
  }

  async #reasonToKeep(
    { record: { path, locked }, folder }: PooledWorktree,
    { discardWork, preservePatterns: patterns }: Removal,
  ): Promise<string | undefined> {
    if (locked !== undefined) return `it is locked ${locked}`.trimEnd()
    if (await this.#hasMountIn(path)) return 'another file system is mounted in it'
    if (!(await this.#lookup.isValidWorktree(path)) && !(await this.#lookup.mendLink(path))) {
      if (!discardWork) return 'its folder or the link in it has gone'
      const isTaken = (await this.#files.exists(path)) && (await this.#host.workingCopiesIn(path)).length > 0
      return isTaken ? 'another working copy lies there' : undefined
    }
    if (discardWork) return undefined
    const work = await findUnsavedWork(this.#tools, path, { own: this.ownFiles(folder), patterns })
    return work && `it holds ${work}`
  }

  /**
   * Whether something is mounted inside the folder. It would be deleted with the folder, perhaps on another machine.
   */
  async #hasMountIn(path: string): Promise<boolean> {
    const mounts = await this.#tools.ctx.exec('mount').catch((error: unknown) => {
      // Windows has no such command.
      if (error instanceof ExecError) return undefined
      throw error
    })
    return mounts?.stdout.includes(` on ${path}/`) ?? false
  }

  /** Returns the folder in which the files wait for their deletion. */
  async #moveAway(folder: string): Promise<string> {
    const target = this.#files.paths.join(this.#poolAround(folder), REMOVED + randomUUID())
    // Renamed in one step, so that a partly deleted folder is never found in a branch's place.
    if (await this.#files.exists(folder)) await this.#host.renameAbsolute(folder, target)
    await this.#git(['worktree', 'remove', '--force', '--force', '--', folder])
    return target
  }
}

function whatRuns({ isStrangers }: Addition): ExecOptions {
  return isStrangers ? { gitRuns: 'nothing' } : {}
}
