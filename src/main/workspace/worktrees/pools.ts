/** The second folder is used where the first one belongs to somebody else. */
type PoolFolders = [string, string]

/** The folders with a project's worktrees. */
export class Pools {
  /** For new worktrees. */
  current!: PoolFolders
  /** Each one once. Includes those of worktrees that were made before the person chose another directory. */
  all!: string[]
  readonly #suffix: string

  constructor(projectId: string, paths: string[]) {
    this.#suffix = projectId.slice(0, 8)
    this.use(paths)
  }

  /** The first path is for new worktrees. */
  use(paths: string[]): void {
    const folders = paths.map((path): PoolFolders => [path, `${path}-${this.#suffix}`])
    if (!folders[0]) throw new Error('A project needs a folder for its worktrees')
    this.current = folders[0]
    // The settings can name the same directory in several ways, and whoever waits for a pool twice waits for ever.
    this.all = [...new Set(folders.flat())]
  }
}
