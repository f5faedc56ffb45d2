import type { GitRunner } from '../git/index.ts'
import type { FileLookup, Tools } from './file-lookup.ts'
import { readHeadLog } from './head-log.ts'
import type { WorktreeHost } from './worktree-host.ts'

/** What git knows of a worktree; its folder may have gone, or be another repository's by now. */
export interface WorktreeRecord {
  /** With links resolved as they were when it was made. */
  path: string
  /** Without `refs/heads/`; none while no branch is checked out. */
  branch?: string
  /** Why git must leave it alone; may be empty. */
  locked?: string
}

/** A worktree that lies in the project's pool. */
export interface PooledWorktree {
  record: WorktreeRecord
  /** The branch that its folder was made for. */
  name: string
  folder: string
}

export interface FoundWorktree {
  folder: string
  /** The folder with all links resolved. */
  realPath: string
  inPool: boolean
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

/** Answers which folder is whose. It changes nothing. */
export class WorktreeLookup {
  readonly #git: GitRunner
  readonly #files: FileLookup
  readonly #host: WorktreeHost
  readonly #repoPath: string
  readonly #pools: string[]
  #repository?: string

  constructor({ git, files, host }: Tools, repoPath: string, pools: string[]) {
    this.#git = git
    this.#files = files
    this.#host = host
    this.#repoPath = repoPath
    this.#pools = pools
  }

  /** What git knows at this moment. Others change it, so it serves one question. */
  async read(): Promise<WorktreeRecord[]> {
    const { stdout } = await this.#git(['worktree', 'list', '--porcelain'])
    return parseWorktreeList(stdout).map(record => ({ ...record, path: this.#files.paths.normalize(record.path) }))
  }

  async pooled(records: WorktreeRecord[]): Promise<PooledWorktree[]> {
    const { paths, realPath } = this.#files
    const pools = await Promise.all(this.#pools.map(async pool => ({ pool, real: await realPath(pool) })))
    return records.slice(1).flatMap(record =>
      pools.flatMap(({ pool, real }) => {
        const inside = paths.relative(real, record.path)
        if (inside === '' || inside.startsWith('..') || paths.isAbsolute(inside)) return []
        return [{ record, name: inside.replaceAll(paths.sep, '/'), folder: paths.join(pool, inside) }]
      }),
    )
  }

  /**
   * The branch's own worktree, else wherever it is checked out: the main checkout or any other folder. Whoever worked in
   * the worktree `before` finds it again, whatever is checked out there by now.
   */
  async find(branch: string, records: WorktreeRecord[], before?: string): Promise<FoundWorktree | undefined> {
    const pooled = await this.pooled(records)
    const describe = (record: WorktreeRecord) => {
      const folder = pooled.find(item => item.record === record)?.folder
      return { folder: folder ?? record.path, realPath: record.path, inPool: folder !== undefined }
    }
    const isThere = async (record: WorktreeRecord) => !isUnfinished(record) && (await this.isValidWorktree(record.path))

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
   * There is a working copy in the folder, and it belongs to this repository. That git lists the folder says neither:
   * a copied repository lists the original's worktrees, and what lies in a folder changes.
   */
  async isValidWorktree(folder: string): Promise<boolean> {
    return (await this.hasGitEntry(folder)) && (await this.#repositoryOf(folder)) === (await this.#ownRepository())
  }

  /** The folder in which git keeps a worktree's index and head, also when the worktree's own folder has gone. */
  async gitFolderOf(folder: string): Promise<string> {
    const { paths, realPath } = this.#files
    const repository = await this.#ownRepository()
    const link = paths.join(await realPath(folder), '.git')
    for (const file of await this.#host.globAbsolute('worktrees/*/gitdir', { cwd: repository })) {
      const gitFolder = paths.dirname(paths.join(repository, file))
      const [target = ''] = await this.#host.readLinesAbsolute(paths.join(repository, file))
      if (paths.resolve(gitFolder, target) === link) return gitFolder
    }
    throw new Error(`Git no longer knows the worktree ${folder}`)
  }

  async #ownRepository(): Promise<string> {
    this.#repository ??= await this.#repositoryOf(this.#repoPath)
    if (this.#repository === undefined) throw new Error(`${this.#repoPath} is not a working copy`)
    return this.#repository
  }

  hasGitEntry(folder: string): Promise<boolean> {
    return this.#files.exists(this.#files.paths.join(folder, '.git'))
  }

  /** The folder that holds the repository; undefined for a folder that is no working copy of its own. */
  async #repositoryOf(folder: string): Promise<string | undefined> {
    try {
      const { stdout } = await this.#git(['-C', folder, 'rev-parse', '--show-prefix', '--git-common-dir'])
      const [prefix, repository = ''] = stdout.split('\n')
      // With a ruin of a `.git`, git answers for the working copy around the folder.
      return prefix === '' ? await this.#files.realPath(this.#files.paths.resolve(folder, repository)) : undefined
    } catch (error) {
      if (String(error).includes('not a git repository')) return undefined
      throw error
    }
  }

  /** A folder keeps its name when its branch gets another: follows the branch to the name it has now. */
  async #nameToday(name: string, record: WorktreeRecord): Promise<string> {
    if (record.branch === undefined || record.branch === name) return name
    for (const { event } of (await readHeadLog(this.#git, record.path)).toReversed()) {
      const [, from, to] = /^Branch: renamed refs\/heads\/(\S+) to refs\/heads\/(\S+)$/.exec(event) ?? []
      if (from === name && to) name = to
    }
    return name
  }
}
