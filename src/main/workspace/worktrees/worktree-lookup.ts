import { log } from '../../core/log/index.ts'
import type { GitRunner } from '../git/index.ts'
import type { FileLookup, Tools } from './file-lookup.ts'
import { readHeadLog, readRenaming } from './head-log.ts'
import type { Pools } from './pools.ts'
import type { WorktreeHost } from './worktree-host.ts'

/** What git knows about a worktree. Its folder may be deleted, or belong to another repository by now. */
export interface WorktreeRecord {
  /** The path with all links resolved, as they were when the worktree was created. */
  path: string
  /** Without `refs/heads/`. Absent while no branch is checked out. */
  branch?: string
  /** Why git must not touch the worktree. May be empty. */
  locked?: string
}

export interface PlaceInPool {
  pool: string
  /** The branch for which the folder was created. */
  name: string
  folder: string
}

/** What git knows about a project's worktrees at one moment, and where they are in its pools. */
export interface KnownWorktrees {
  /** The main checkout comes first. */
  records: WorktreeRecord[]
  pooled: PooledWorktree[]
}

/** A worktree that is in the project's pool. */
export interface PooledWorktree extends PlaceInPool {
  record: WorktreeRecord
}

export interface FoundWorktree {
  folder: string
  /** The folder with all links resolved. */
  realPath: string
  inPool: boolean
  /** It is the repository's main checkout. */
  isMain: boolean
}

/** Git locks a worktree with this reason until all its files are there. */
const UNFINISHED = 'initializing'

export function isUnfinished({ locked }: WorktreeRecord): boolean {
  return locked === UNFINISHED
}

/** Reads `git worktree list --porcelain`. The main checkout comes first. */
export function parseWorktreeList(text: string): WorktreeRecord[] {
  return text
    .split('\n\n')
    .filter(block => block.trim() !== '')
    .map(block => {
      const lines = block.split('\n')
      const valueOf = (key: string) =>
        lines.find(line => line === key || line.startsWith(`${key} `))?.slice(key.length + 1)
      return {
        path: valueOf('worktree') ?? '',
        branch: valueOf('branch')?.replace(/^refs\/heads\//, ''),
        locked: valueOf('locked'),
      }
    })
}

/** Finds out which folder belongs to which worktree. It changes nothing but links that lead nowhere. */
export class WorktreeLookup {
  readonly #git: GitRunner
  readonly #files: FileLookup
  readonly #host: WorktreeHost
  readonly #repoPath: string
  readonly #pools: Pools
  /** With all links resolved. */
  #repository?: string

  constructor({ git, files, host }: Tools, repoPath: string, pools: Pools) {
    this.#git = git
    this.#files = files
    this.#host = host
    this.#repoPath = repoPath
    this.#pools = pools
  }

  /** Read it again for each operation, since others may change it. */
  async read(): Promise<KnownWorktrees> {
    const [{ stdout }, find] = await Promise.all([
      this.#git(['worktree', 'list', '--porcelain']),
      this.#placesInPools(),
    ])
    const { normalize } = this.#files.paths
    const records = parseWorktreeList(stdout).map(record => ({ ...record, path: normalize(record.path) }))
    const pooled = records.slice(1).flatMap(record => find(record.path).map(place => ({ record, ...place })))
    return { records, pooled }
  }

  /** Where a path with all links resolved lies in the pools. Undefined if it is outside of them. */
  async placeInPool(path: string): Promise<PlaceInPool | undefined> {
    const find = await this.#placesInPools()
    return find(path)[0]
  }

  async #placesInPools(): Promise<(path: string) => PlaceInPool[]> {
    const { paths, realPath } = this.#files
    const pools = await Promise.all(this.#pools.all.map(async pool => ({ pool, real: await realPath(pool) })))
    return path =>
      pools.flatMap(({ pool, real }) => {
        const inside = paths.relative(real, path)
        if (inside === '' || inside.startsWith('..') || paths.isAbsolute(inside)) return []
        return [{ pool, name: inside.replaceAll(paths.sep, '/'), folder: paths.join(pool, inside) }]
      })
  }

  /**
   * Finds the branch's own worktree, or else the folder in which the branch is checked out: the main checkout or any
   * other. A task that worked in the worktree `before` gets that one again, whatever is checked out there by now.
   */
  async find(branch: string, { records, pooled }: KnownWorktrees, before?: string): Promise<FoundWorktree | undefined> {
    const describe = (record: WorktreeRecord) => {
      const folder = pooled.find(item => item.record === record)?.folder
      const isMain = record === records[0]
      return { folder: folder ?? record.path, realPath: record.path, inPool: folder !== undefined, isMain }
    }
    const isThere = async (record: WorktreeRecord) => {
      if (isUnfinished(record)) return false
      if (await this.isValidWorktree(record.path)) return true
      return pooled.some(item => item.record === record) && this.mendLink(record.path)
    }

    const known = records.slice(1).find(({ path }) => path === before)
    if (known && (await isThere(known))) return describe(known)
    for (const { record, name } of pooled) {
      if (name !== branch && record.branch !== branch) continue
      if ((await isThere(record)) && (await this.#nameToday(name, record)) === branch) return describe(record)
    }
    for (const record of records) if (record.branch === branch && (await isThere(record))) return describe(record)
    return undefined
  }

  /**
   * Whether the folder has a working copy of this repository. Git's list of worktrees does not tell: a copied
   * repository lists those of the original, and the content of a folder can change.
   */
  async isValidWorktree(folder: string): Promise<boolean> {
    try {
      const [repository, own] = await Promise.all([this.#repositoryOf(folder), this.#ownRepository()])
      return repository === own
    } catch (error) {
      if (await this.hasGitEntry(folder)) throw error
      return false
    }
  }

  /**
   * In a worktree, `.git` is a file with the path of the repository. An agent that replaces the project's name in all
   * files breaks it. Puts back the right one if that path leads nowhere and git still knows the worktree, and then
   * returns true.
   */
  async mendLink(folder: string): Promise<boolean> {
    const { paths, exists } = this.#files
    const link = paths.join(folder, '.git')
    if ((await this.#host.statAbsolute(link))?.type !== 'file') return false
    const [text = ''] = await this.#host.readLinesAbsolute(link)
    const target = /^gitdir: (.+)$/.exec(text)?.[1]
    if (target === undefined || (await exists(paths.resolve(folder, target)))) return false
    const gitFolder = await this.#findGitFolder(folder)
    if (gitFolder === undefined) return false
    log.warn('WorktreeLookup: put back the link from a worktree to its repository', { folder, target })
    await this.#host.replaceAbsolute(link, `gitdir: ${gitFolder}\n`)
    return true
  }

  /**
   * The folder in which git keeps a worktree's index and `HEAD`. It is found even if the worktree's own folder is
   * deleted.
   */
  async gitFolderOf(folder: string): Promise<string> {
    const found = await this.#findGitFolder(folder)
    if (found === undefined) throw new Error(`Git no longer knows the worktree ${folder}`)
    return found
  }

  async #findGitFolder(folder: string): Promise<string | undefined> {
    const { paths, realPath } = this.#files
    const repository = await this.#ownRepository()
    const link = paths.join(await realPath(folder), '.git')
    for (const file of await this.#host.globAbsolute('worktrees/*/gitdir', { cwd: repository })) {
      const gitFolder = paths.dirname(paths.join(repository, file))
      const [target = ''] = await this.#host.readLinesAbsolute(paths.join(repository, file))
      if (paths.resolve(gitFolder, target) === link) return gitFolder
    }
    return undefined
  }

  async #ownRepository(): Promise<string> {
    this.#repository ??= await this.#repositoryOf(this.#repoPath)
    if (this.#repository === undefined) throw new Error(`${this.#repoPath} is not a working copy`)
    return this.#repository
  }

  hasGitEntry(folder: string): Promise<boolean> {
    return this.#files.exists(this.#files.paths.join(folder, '.git'))
  }

  /** The folder that contains the repository. Undefined if the folder is not a working copy itself. */
  async #repositoryOf(folder: string): Promise<string | undefined> {
    try {
      const { stdout } = await this.#git(['-C', folder, 'rev-parse', '--show-prefix', '--git-common-dir'])
      const [prefix, repository = ''] = stdout.split('\n')
      // If the folder's `.git` is missing or broken, git answers for the working copy around it.
      if (prefix !== '') return undefined
      const path = this.#files.paths.resolve(folder, repository)
      return path === this.#repository ? path : await this.#files.realPath(path)
    } catch (error) {
      if (String(error).includes('not a git repository')) return undefined
      throw error
    }
  }

  /**
   * A folder keeps its name when its branch is renamed. Returns the current name of the branch for which it was
   * created.
   */
  async #nameToday(name: string, record: WorktreeRecord): Promise<string> {
    if (record.branch === undefined || record.branch === name) return name
    for (const { event } of (await readHeadLog(this.#git, record.path)).toReversed()) {
      const [from, to] = readRenaming(event)
      if (from === name && to) name = to
    }
    return name
  }
}
