import type { GitRunner } from '../git/index.ts'
import type { FileLookup } from './file-lookup.ts'

/** What git knows of a worktree; its folder may have gone, or be another repository's by now. */
export interface WorktreeRecord {
  /** With links resolved as they were when it was made. */
  path: string
  /** Without `refs/heads/`; none while no branch is checked out. */
  branch?: string
  /** Why git must leave it alone; may be empty. */
  locked?: string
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

/**
 * Knows the worktrees of one repository. That git lists a folder is not enough: in a copy of a repository it lists
 * the original's, and what lies in the folder may have changed since.
 */
export class WorktreeRecords {
  readonly #git: GitRunner
  readonly #files: FileLookup
  readonly #repoPath: string
  #repository?: string

  constructor(git: GitRunner, files: FileLookup, repoPath: string) {
    this.#git = git
    this.#files = files
    this.#repoPath = repoPath
  }

  async read(): Promise<WorktreeRecord[]> {
    const { stdout } = await this.#git(['worktree', 'list', '--porcelain'])
    return parseWorktreeList(stdout).map(record => ({ ...record, path: this.#files.paths.normalize(record.path) }))
  }

  /** There is a working copy in the folder, and it belongs to this repository. */
  async isValidWorktree(folder: string): Promise<boolean> {
    if (!(await this.hasGitEntry(folder))) return false
    this.#repository ??= await this.#repositoryOf(this.#repoPath)
    return this.#repository !== undefined && (await this.#repositoryOf(folder)) === this.#repository
  }

  hasGitEntry(folder: string): Promise<boolean> {
    return this.#files.exists(this.#files.paths.join(folder, '.git'))
  }

  /** The folder that holds the repository; nothing for a folder that is no working copy of its own. */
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
}
