import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'

import { log } from '../../core/log/index.ts'
import { ExecError } from '../../host/exec/index.ts'
import { setUpstream, type GitRunner } from '../git/index.ts'
import type { FileLookup, Tools } from './file-lookup.ts'
import { OwnFiles } from './own-files.ts'
import { inTurn } from './turns.ts'
import { findUnsavedWork } from './unsaved-work.ts'
import type { WorktreeHost } from './worktree-host.ts'
import { isUnfinished, WorktreeLookup, type PooledWorktree, type WorktreeRecord } from './worktree-lookup.ts'

/** How often to ask whether another git has finished a worktree. */
const POLL_MS = 250

// Folders of the pool that are no branch's: no part of a branch's name begins with a dot.
const LEFT_OVER = '.left-over-'
const REMOVED = '.removed-'
const REMOVED_NAME = /^\.removed-[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/

/** The second one serves where the first is somebody else's. */
export type PoolFolders = [string, string]

interface PoolOptions {
  folders: PoolFolders
  findOccupant: FindOccupant
  /** How long to wait for a worktree that another git seems to be making. */
  unfinishedLimitMs: number
}

interface NewBranch {
  /** The full name of a reference. */
  start: string
  track: boolean
}

interface Addition {
  records: WorktreeRecord[]
  newBranch?: NewBranch
  /** Where its user worked before, with all links resolved. */
  before?: string
  /** Told the folder, with all links resolved, before anything is made there. */
  enter: (folder: string) => void
  /** Begins once git is at work: to start another program before would hold it up. Must not fail. */
  meanwhile: () => Promise<unknown>
}

interface Removal {
  /** The person has agreed to lose it. */
  discardWork: boolean
  /** Files that count as work even if git ignores them. */
  preservePatterns: string[]
}

export type RemovalOutcome =
  /** Also when there was nothing to remove. */
  | 'gone'
  /** A task works there. */
  | 'in-use'
  /** It holds work, or somebody has locked it. */
  | 'kept'
  /** It is a project by now, or no worktree of this one. */
  | 'taken'

/** Somebody who works in a folder, or in one that would go with it. */
export interface Occupant {
  kind: 'task' | 'project'
  id: string
}

/** Archived tasks count where the person has agreed to lose another's work, since theirs may lie beside it. */
export type FindOccupant = (folder: string, options: { archivedToo: boolean }) => Occupant | undefined

/** What is found where a branch's worktree belongs. */
type Place =
  | 'free'
  /** Files that are part of no working copy. */
  | 'left-over'
  /** Somebody else's, or inside something that is. */
  | 'taken'

/**
 * The folders of a project's worktrees: one for each branch, in the pool's folder or, where that is somebody else's,
 * in a second one beside it.
 *
 * Other projects, agents and the person may put anything there. A working copy that is not a worktree of this very
 * repository is never moved or removed, and a worktree only when somebody asks for it and no work would be lost.
 */
export class WorktreePool {
  readonly #tools: Tools
  readonly #git: GitRunner
  readonly #files: FileLookup
  readonly #host: WorktreeHost
  readonly #lookup: WorktreeLookup
  readonly #folders: PoolFolders
  readonly #findOccupant: FindOccupant
  readonly #unfinishedLimitMs: number

  constructor(tools: Tools, lookup: WorktreeLookup, { folders, findOccupant, unfinishedLimitMs }: PoolOptions) {
    this.#tools = tools
    this.#git = tools.git
    this.#files = tools.files
    this.#host = tools.host
    this.#lookup = lookup
    this.#folders = folders
    this.#findOccupant = findOccupant
    this.#unfinishedLimitMs = unfinishedLimitMs
  }

  /**
   * Reads what git knows, but waits for a worktree that another git is still making, by its branch or its folder. One
   * whose making was interrupted is cleared away: nobody has been given it yet.
   */
  async readSettled({ branch, folder }: { branch?: string; folder?: string }): Promise<WorktreeRecord[]> {
    const deadline = performance.now() + this.#unfinishedLimitMs
    for (;;) {
      const records = await this.#lookup.read()
      const pooled = await this.#lookup.pooled(records)
      const unfinished = pooled.find(
        ({ record, name }) => isUnfinished(record) && (name === branch || record.path === folder),
      )
      if (!unfinished) return records
      if (performance.now() < deadline) await wait(POLL_MS)
      else await this.#moveAway(unfinished.folder)
    }
  }

  /**
   * Makes the worktree of a branch that is checked out nowhere. Where git still knows one whose folder has gone, that
   * one comes back as git remembers it, staged changes included, and `isNew` is false.
   */
  async add(branch: string, addition: Addition): Promise<{ folder: string; isNew: boolean }> {
    const { records, enter } = addition
    const lost = await this.#findLost(branch, addition)
    if (lost) {
      enter(lost.record.path)
      await this.#revive(lost.folder)
      return { folder: lost.folder, isNew: false }
    }
    for (const pool of this.#folders) {
      const folder = this.#files.paths.join(pool, branch)
      const place = await this.#placeAt(folder, records)
      if (place === 'taken' || (pool === this.#folders[0] && (await this.#holdsOthers(pool, records)))) continue
      enter(await this.#files.realPath(folder))
      if (place === 'left-over') await this.#setAside(folder, pool, branch)
      await this.#addAt(folder, branch, addition)
      return { folder, isNew: true }
    }
    throw new Error(`The folders for worktrees of "${branch}" hold something else: ${this.#folders.join(', ')}`)
  }

  /**
   * Takes a worktree out of the pool; `deleteTaken` then frees its space. One in which others work stays, and one that
   * holds work does too, unless the person has agreed to lose it.
   */
  async take(folder: string, removal: Removal): Promise<RemovalOutcome> {
    const realPath = await this.#files.realPath(folder)
    const pooled = await this.#lookup.pooled(await this.readSettled({ folder: realPath }))
    const found = pooled.find(({ record }) => record.path === realPath)
    if (!found) return (await this.#files.exists(realPath)) ? 'taken' : 'gone'
    const reason = await this.#reasonToKeep(found, removal)
    // Last, since the look for work takes its time.
    const occupant = this.#findOccupant(realPath, { archivedToo: removal.discardWork })
    if (!occupant && reason === undefined) {
      await this.#moveAway(found.folder)
      return 'gone'
    }
    log.warn('WorktreePool: kept a worktree', { folder, reason, occupant })
    if (!occupant) return 'kept'
    return occupant.kind === 'task' ? 'in-use' : 'taken'
  }

  /** Deletes what was taken out of the pool, also in an earlier run that was interrupted. */
  deleteTaken(): Promise<void> {
    return inTurn(`${this.#host.machine}:${this.#folders[0]}:${REMOVED}`, async () => {
      for (const pool of this.#folders) {
        if (!(await this.#files.exists(pool))) continue
        const names = await this.#host.globAbsolute(`${REMOVED}*`, { cwd: pool, dot: true })
        for (const name of names.filter(item => REMOVED_NAME.test(item))) {
          const result = await this.#host.removeAbsolute(this.#files.paths.join(pool, name), { recursive: true })
          if (!result.success) log.warn('WorktreePool: failed to delete a removed worktree', { name, ...result })
        }
      }
    })
  }

  /** What the program itself has put into the worktrees around this one. */
  ownFiles(folder: string): OwnFiles {
    return new OwnFiles(this.#tools, this.#poolAround(folder))
  }

  #poolAround(folder: string): string {
    return this.#folders.find(pool => folder.startsWith(pool + this.#files.paths.sep)) ?? this.#folders[0]
  }

  /** Git knows the worktree, but its folder or the link in it has gone. */
  async #findLost(branch: string, { records, before }: Addition): Promise<PooledWorktree | undefined> {
    const pooled = await this.#lookup.pooled(records)
    const isBefore = ({ record }: PooledWorktree) => record.path === before
    for (const worktree of [...pooled.filter(isBefore), ...pooled.filter(item => !isBefore(item))]) {
      const { record, name, folder } = worktree
      if (!isBefore(worktree) && (record.branch ?? name) !== branch) continue
      if (record.locked === undefined && !(await this.#isInWorkingCopy(folder))) return worktree
    }
    return undefined
  }

  async #placeAt(folder: string, records: WorktreeRecord[]): Promise<Place> {
    if (await this.#isInWorkingCopy(folder)) return 'taken'
    const real = await this.#files.realPath(folder)
    if (records.some(({ path }) => path === real)) return 'taken'
    if (!(await this.#files.exists(folder))) return 'free'
    return (await this.#host.workingCopiesIn(folder)).length > 0 ? 'taken' : 'left-over'
  }

  /** The folder, the pool or one between them is somebody's working copy. */
  async #isInWorkingCopy(folder: string): Promise<boolean> {
    const { dirname } = this.#files.paths
    const end = dirname(this.#poolAround(folder))
    for (let around = folder; around !== end; around = dirname(around)) {
      if (await this.#lookup.hasGitEntry(around)) return true
    }
    return false
  }

  /** Another project of the same name got here first. */
  async #holdsOthers(pool: string, records: WorktreeRecord[]): Promise<boolean> {
    if (!(await this.#files.exists(pool))) return false
    const real = await this.#files.realPath(pool)
    const ours = new Set(records.map(({ path }) => path))
    return (await this.#host.workingCopiesIn(real)).some(
      folder => !ours.has(folder) && !this.#files.paths.relative(real, folder).startsWith(REMOVED),
    )
  }

  async #addAt(folder: string, branch: string, { records, newBranch, meanwhile }: Addition): Promise<void> {
    // Git refuses a branch of which it knows a worktree, though its folder has gone or is another repository's.
    const known = records.filter(record => record.branch === branch)
    const force = known.length > 0 && !known.some(isUnfinished) ? ['--force'] : []
    const what = newBranch
      ? ['--no-track', '-b', branch, '--', folder, newBranch.start]
      : [...force, '--', folder, branch]
    await this.#host.mkdirAbsolute(this.#files.paths.dirname(folder), { recursive: true })
    try {
      const adding = this.#git(['worktree', 'add', ...what])
      void meanwhile()
      await adding
    } catch (error) {
      // The repository's own hook runs last, and its failure becomes git's.
      const real = await this.#files.realPath(folder)
      const made = (await this.#lookup.read()).find(({ path }) => path === real)
      if (!made || made.locked !== undefined) throw error
      log.warn('WorktreePool: a hook failed in a new worktree', { folder, error: String(error) })
    }
    // Not by git as it makes the worktree, which would fail while another git writes the repository's settings.
    if (newBranch?.track) await setUpstream(this.#git, branch, newBranch.start)
  }

  async #revive(folder: string): Promise<void> {
    // `git worktree repair` would do it too, but to every folder that git lists, other repositories' by now included.
    const gitFolder = await this.#lookup.gitFolderOf(folder)
    await this.#host.mkdirAbsolute(folder, { recursive: true })
    const git = (...args: string[]) =>
      this.#git(['-C', folder, `--git-dir=${gitFolder}`, `--work-tree=${folder}`, ...args])
    // It leaves the files that are there as they are, and counts each as a failure.
    await git('checkout-index', '--all', '--index', '--quiet').catch(() => undefined)
    const { stdout } = await git('diff-files', '--name-only', '--diff-filter=D')
    if (stdout !== '') throw new Error(`Some files of ${folder} could not be restored: ${stdout}`)
    // Last, or what stopped half-way would look like a worktree in which somebody deleted files.
    await this.#host.appendLinesAbsolute(this.#files.paths.join(folder, '.git'), [`gitdir: ${gitFolder}`])
  }

  /** The person, or a program whose worktree this was, may still want what lies there. */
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
    if (!(await this.#lookup.isValidWorktree(path))) {
      if (!discardWork) return 'its folder or the link in it has gone'
      const isTaken = (await this.#files.exists(path)) && (await this.#host.workingCopiesIn(path)).length > 0
      return isTaken ? 'another working copy lies there' : undefined
    }
    if (discardWork) return undefined
    const work = await findUnsavedWork(this.#tools, path, { own: this.ownFiles(folder), patterns })
    return work && `it holds ${work}`
  }

  /** What somebody has mounted there, perhaps from another machine, would be deleted with the folder. */
  async #hasMountIn(path: string): Promise<boolean> {
    const mounts = await this.#tools.ctx.exec('mount').catch((error: unknown) => {
      // Windows has no such command.
      if (error instanceof ExecError) return undefined
      throw error
    })
    return mounts?.stdout.includes(` on ${path}/`) ?? false
  }

  async #moveAway(folder: string): Promise<void> {
    // In one step: a folder that was deleted in part must never stand in a branch's place.
    if (await this.#files.exists(folder)) {
      await this.#host.renameAbsolute(folder, this.#files.paths.join(this.#poolAround(folder), REMOVED + randomUUID()))
    }
    await this.#git(['worktree', 'remove', '--force', '--force', '--', folder])
  }
}
