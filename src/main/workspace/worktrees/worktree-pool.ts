import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'

import { log } from '../../core/log/index.ts'
import type { GitRunner } from '../git/index.ts'
import type { FileLookup, Tools } from './file-lookup.ts'
import { OwnFiles, type OwnFile } from './own-files.ts'
import { inTurn } from './turns.ts'
import { findUnsavedWork } from './unsaved-work.ts'
import type { WorktreeHost } from './worktree-host.ts'
import { WorktreeRecords, type WorktreeRecord } from './worktree-records.ts'

/** Git locks a worktree with this reason until all its files are there. */
const UNFINISHED = 'initializing'
const POLL_MS = 250

// Folders of the pool that are no branch's: no part of a branch's name begins with a dot.
const LEFT_OVER = '.left-over-'
const REMOVED = '.removed-'

interface PoolOptions {
  repoPath: string
  worktreePoolPath: string
  projectId: string
  unfinishedLimitMs: number
}

interface NewBranch {
  /** The full name of a reference. */
  start: string
  track: boolean
}

/** A worktree of this repository that lies in the pool. */
interface PooledWorktree {
  record: WorktreeRecord
  /** The branch that its folder was made for. */
  name: string
  folder: string
}

/** What is found where a branch's worktree belongs. */
type Place =
  | 'free'
  /** Files that are part of no working copy. */
  | 'left-over'
  /** Git knows the worktree, but its folder or the link in it has gone. */
  | 'lost'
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
  readonly folders: [string, string]
  readonly #tools: Tools
  readonly #git: GitRunner
  readonly #files: FileLookup
  readonly #host: WorktreeHost
  readonly #records: WorktreeRecords
  readonly #unfinishedLimitMs: number

  constructor(tools: Tools, { repoPath, worktreePoolPath, projectId, unfinishedLimitMs }: PoolOptions) {
    const { git, files, host } = tools
    this.folders = [worktreePoolPath, `${worktreePoolPath}-${projectId.slice(0, 8)}`]
    this.#tools = tools
    this.#git = git
    this.#files = files
    this.#host = host
    this.#records = new WorktreeRecords(git, files, repoPath)
    this.#unfinishedLimitMs = unfinishedLimitMs
  }

  /** What git knows at this moment; others change it, so it serves one question. */
  read(): Promise<WorktreeRecord[]> {
    return this.#records.read()
  }

  /** The branch's own worktree, else wherever it is checked out: the main checkout or any other folder. */
  async find(branch: string, records: WorktreeRecord[]): Promise<{ folder: string; inPool: boolean } | undefined> {
    const pooled = await this.#pooled(records)
    const own = await this.#findOwn(branch, pooled)
    if (own) return { folder: own, inPool: true }
    for (const record of records) {
      if (record.branch !== branch || record.locked === UNFINISHED) continue
      if (!(await this.#records.isValidWorktree(record.path))) continue
      const folder = pooled.find(item => item.record === record)?.folder
      return { folder: folder ?? record.path, inPool: folder !== undefined }
    }
    return undefined
  }

  /** The worktree that was made for the branch, whatever an agent has checked out in it since. */
  async findOwn(branch: string): Promise<string | undefined> {
    return this.#findOwn(branch, await this.#pooled(await this.#records.read()))
  }

  /** A worktree of the branch that only git still knows, and for which it refuses to delete the branch. */
  async findLost(branch: string): Promise<string | undefined> {
    for (const { record, name, folder } of await this.#pooled(await this.#records.read())) {
      if ((record.branch ?? name) === branch && !(await this.#records.isValidWorktree(folder))) return folder
    }
    return undefined
  }

  /**
   * Like `read`, but waits for a worktree of the branch that another git is still making. One whose making was
   * interrupted is cleared away: nobody has been given it yet.
   */
  async readSettled(branch: string): Promise<WorktreeRecord[]> {
    const deadline = Date.now() + this.#unfinishedLimitMs
    for (;;) {
      const records = await this.#records.read()
      const pooled = await this.#pooled(records)
      const unfinished = pooled.find(({ record, name }) => name === branch && record.locked === UNFINISHED)
      if (!unfinished) return records
      if (Date.now() < deadline) await wait(POLL_MS)
      else await this.#moveAway(unfinished.folder)
    }
  }

  /**
   * Makes the worktree of a branch that is checked out nowhere. Where git still knows one whose folder has gone, that
   * one comes back as git remembers it, staged changes included, and `isNew` is false.
   */
  async add(
    branch: string,
    { records, newBranch }: { records: WorktreeRecord[]; newBranch?: NewBranch },
  ): Promise<{ folder: string; isNew: boolean }> {
    for (const pool of this.folders) {
      const folder = this.#files.paths.join(pool, branch)
      const place = await this.#placeAt(folder, pool, branch, records)
      if (place === 'lost') {
        await this.#revive(folder)
        return { folder, isNew: false }
      }
      if (place === 'taken' || (pool === this.folders[0] && (await this.#holdsOthers(pool, records)))) continue
      if (place === 'left-over') await this.#setAside(folder, pool, branch)
      // Git refuses a branch of which it knows a worktree, though its folder has gone or is another repository's.
      const known = records.filter(record => record.branch === branch)
      const isStale = known.length > 0 && known.every(({ locked }) => locked !== UNFINISHED)
      const options = newBranch
        ? [newBranch.track ? '--track' : '--no-track', '-b', branch]
        : isStale
          ? ['--force']
          : []
      await this.#addAt(folder, [...options, '--', folder, newBranch?.start ?? branch])
      return { folder, isNew: true }
    }
    throw new Error(`The folders for worktrees of "${branch}" hold something else: ${this.folders.join(', ')}`)
  }

  /**
   * Takes a worktree out of the pool and answers whether it is gone; `deleteTaken` then frees its space. One that
   * holds work stays, unless the person has agreed to lose it.
   */
  async take(folder: string, { discardWork }: { discardWork: boolean }): Promise<boolean> {
    const realPath = await this.#files.realPath(folder)
    const pooled = await this.#pooled(await this.#records.read())
    const found = pooled.find(({ record }) => record.path === realPath)
    const reason = found ? await this.#reasonToKeep(found, discardWork) : 'it is no worktree of this project'
    if (found && reason === undefined) {
      await this.#moveAway(found.folder)
      return true
    }
    log.warn('WorktreePool: kept a worktree', { folder, reason })
    return false
  }

  /** Deletes what was taken out of the pool, also in an earlier run that was interrupted. */
  deleteTaken(): Promise<void> {
    return inTurn(`${this.#host.machine}:${this.folders[0]}:${REMOVED}`, async () => {
      for (const pool of this.folders) {
        if (!(await this.#files.exists(pool))) continue
        for (const name of await this.#host.globAbsolute(`${REMOVED}*`, { cwd: pool, dot: true })) {
          const result = await this.#host.removeAbsolute(this.#files.paths.join(pool, name), { recursive: true })
          if (!result.success) log.warn('WorktreePool: failed to delete a removed worktree', { name, ...result })
        }
      }
    })
  }

  /** Says that the program itself put these files into a worktree: unchanged, they are nobody's work. */
  rememberOwnFiles(folder: string, files: OwnFile[]): Promise<void> {
    return new OwnFiles(this.#host, this.#files, this.#poolAround(folder)).add(files)
  }

  #poolAround(folder: string): string {
    return this.folders.find(pool => folder.startsWith(pool + this.#files.paths.sep)) ?? this.folders[0]
  }

  async #findOwn(branch: string, pooled: PooledWorktree[]): Promise<string | undefined> {
    for (const { record, name, folder } of pooled) {
      if ((name !== branch && record.branch !== branch) || record.locked === UNFINISHED) continue
      if (!(await this.#records.isValidWorktree(folder))) continue
      if ((await this.#nameToday(name, record)) === branch) return folder
    }
    return undefined
  }

  async #pooled(records: WorktreeRecord[]): Promise<PooledWorktree[]> {
    const { paths, realPath } = this.#files
    const pools = await Promise.all(this.folders.map(async pool => ({ pool, real: await realPath(pool) })))
    return records.slice(1).flatMap(record =>
      pools.flatMap(({ pool, real }) => {
        const inside = paths.relative(real, record.path)
        if (inside === '' || inside.startsWith('..') || paths.isAbsolute(inside)) return []
        return [{ record, name: inside.replaceAll(paths.sep, '/'), folder: paths.join(pool, inside) }]
      }),
    )
  }

  /** A folder keeps its name when its branch gets another: follows the branch to the name it has now. */
  async #nameToday(name: string, record: WorktreeRecord): Promise<string> {
    if (record.branch === undefined || record.branch === name) return name
    const { stdout } = await this.#git(['-C', record.path, 'reflog', 'show', '--format=%gs', 'HEAD'])
    for (const line of stdout.split('\n').toReversed()) {
      const [, from, to] = /^Branch: renamed refs\/heads\/(\S+) to refs\/heads\/(\S+)$/.exec(line) ?? []
      if (from === name && to) name = to
    }
    return name
  }

  async #placeAt(folder: string, pool: string, branch: string, records: WorktreeRecord[]): Promise<Place> {
    const { paths, exists, realPath } = this.#files
    for (let around = folder; around !== paths.dirname(pool); around = paths.dirname(around)) {
      if (await this.#records.hasGitEntry(around)) return 'taken'
    }
    const real = await realPath(folder)
    const record = records.find(({ path }) => path === real)
    if (record) {
      const isItsOwn = record.locked === undefined && (record.branch ?? branch) === branch
      return isItsOwn && (await this.#canRelink(record, records)) ? 'lost' : 'taken'
    }
    if (!(await exists(folder))) return 'free'
    return (await this.#host.workingCopiesIn(folder)).length > 0 ? 'taken' : 'left-over'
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

  async #addAt(folder: string, args: string[]): Promise<void> {
    await this.#host.mkdirAbsolute(this.#files.paths.dirname(folder), { recursive: true })
    try {
      await this.#git(['worktree', 'add', ...args])
    } catch (error) {
      // The repository's own hook runs last, and its failure becomes git's.
      const real = await this.#files.realPath(folder)
      const made = (await this.#records.read()).find(({ path }) => path === real)
      if (!made || made.locked !== undefined) throw error
      log.warn('WorktreePool: a hook failed in a new worktree', { folder, error: String(error) })
    }
  }

  /** `git worktree repair` links every folder that is there, also one that is another repository's by now. */
  async #canRelink(lost: WorktreeRecord, records: WorktreeRecord[]): Promise<boolean> {
    for (const record of records.slice(1)) {
      if (record === lost || !(await this.#files.exists(record.path))) continue
      if (!(await this.#records.isValidWorktree(record.path))) return false
    }
    return true
  }

  async #revive(folder: string): Promise<void> {
    await this.#host.mkdirAbsolute(folder, { recursive: true })
    await this.#git(['worktree', 'repair'])
    try {
      // It leaves the files that are there as they are, and counts each as a failure.
      await this.#git(['-C', folder, 'checkout-index', '--all', '--index', '--quiet']).catch(() => undefined)
      const { stdout } = await this.#git(['-C', folder, 'diff-files', '--name-only', '--diff-filter=D'])
      if (stdout !== '') throw new Error(`Some files of ${folder} could not be restored: ${stdout}`)
    } catch (error) {
      // Without its link it is found lost again, and not taken for a worktree in which somebody deleted files.
      await this.#host.removeAbsolute(this.#files.paths.join(folder, '.git'))
      throw error
    }
  }

  /** The person, or a program whose worktree this was, may still want what lies there. */
  async #setAside(folder: string, pool: string, branch: string): Promise<void> {
    const aside = this.#files.paths.join(pool, `${LEFT_OVER}${branch.replaceAll('/', '-')}-${randomUUID().slice(0, 8)}`)
    await this.#host.renameAbsolute(folder, aside)
    log.warn('WorktreePool: moved files out of the way of a new worktree', { from: folder, to: aside })
  }

  async #reasonToKeep(
    { record: { path, locked }, folder }: PooledWorktree,
    discardWork: boolean,
  ): Promise<string | undefined> {
    if (locked !== undefined) return `it is locked ${locked}`.trimEnd()
    if (!(await this.#records.isValidWorktree(path))) {
      if (!discardWork) return 'its folder or the link in it has gone'
      const isTaken = (await this.#files.exists(path)) && (await this.#host.workingCopiesIn(path)).length > 0
      return isTaken ? 'another working copy lies there' : undefined
    }
    if (discardWork) return undefined
    const own = new OwnFiles(this.#host, this.#files, this.#poolAround(folder))
    const work = await findUnsavedWork(this.#tools, path, own)
    return work && `it holds ${work}`
  }

  async #moveAway(folder: string): Promise<void> {
    // In one step: a folder that was deleted in part must never stand in a branch's place.
    if (await this.#files.exists(folder)) {
      await this.#host.renameAbsolute(folder, this.#files.paths.join(this.#poolAround(folder), REMOVED + randomUUID()))
    }
    await this.#git(['worktree', 'remove', '--force', '--force', '--', folder])
  }
}
