import { inBatches, splitNul, type GitRunner } from '../git/index.ts'
import type { Tools } from './file-lookup.ts'

export interface OwnFile {
  /** Relative to the worktree, with "/" between names. */
  path: string
  /** Of its content, as git makes it. */
  hash: string
}

/**
 * In the pool's folder: what the program itself has put into worktrees there. The same content at the same path is
 * nobody's work, in whichever of them it lies.
 */
const LIST = '.own-files'
const lineOf = ({ path, hash }: OwnFile) => `${hash} ${path}`

export async function hashFiles(git: GitRunner, folder: string, paths: string[]): Promise<OwnFile[]> {
  const files: OwnFile[] = []
  for (const batch of inBatches(paths)) {
    const { stdout } = await git(['-C', folder, 'hash-object', '--no-filters', '--', ...batch])
    const hashes = stdout.split('\n')
    files.push(...batch.map((path, index) => ({ path, hash: hashes[index] ?? '' })))
  }
  return files
}

/** In the place of a hash: what a link points to is not the worktree's. */
const LINK = 'link'

export class OwnFiles {
  readonly #tools: Tools
  readonly #list: string

  constructor(tools: Tools, pool: string) {
    this.#tools = tools
    this.#list = tools.files.paths.join(pool, LIST)
  }

  async add(files: OwnFile[]): Promise<void> {
    const known = new Set(await this.#tools.host.readLinesAbsolute(this.#list))
    const lines = files.map(lineOf).filter(line => !known.has(line))
    if (lines.length > 0) await this.#tools.host.appendLinesAbsolute(this.#list, lines)
  }

  /** The files of a worktree as they are now. Fails when one is missing. */
  async describe(worktree: string, paths: string[]): Promise<OwnFile[]> {
    const { git, files } = this.#tools
    const top = await files.realPath(worktree)
    const links = new Set<string>()
    for (const path of paths) {
      const place = files.paths.join(top, path)
      if ((await files.realPath(place)) !== place) links.add(path)
    }
    const hashed = await hashFiles(
      git,
      worktree,
      paths.filter(path => !links.has(path)),
    )
    return [...hashed, ...[...links].map(path => ({ path, hash: LINK }))]
  }

  /** The first file of a worktree, or of some paths in it, whose content git does not hold, other than these. */
  async findChangedFile(worktree: string, within?: string[]): Promise<string | undefined> {
    const { git, host } = this.#tools
    const known = new Set(await host.readLinesAbsolute(this.#list))
    const ownPaths = [...new Set([...known].map(line => line.slice(line.indexOf(' ') + 1)))].filter(
      path => path !== '' && (!within || within.includes(path)),
    )
    const changed = await this.#changes(worktree, within)
    // What git ignores can be made again, but for files that were brought along, such as `.env`.
    for (const batch of inBatches(ownPaths)) {
      const ignored = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--', ...batch]
      changed.push(...splitNul((await git(['--literal-pathspecs', '-C', worktree, ...ignored])).stdout))
    }
    const hidden = await findHiddenFile(git, worktree, within)
    if (hidden !== undefined) return hidden
    for (const path of changed) {
      if (!ownPaths.includes(path)) return path
      // A file that was deleted has no hash, and its deletion is a change.
      const [file] = await this.describe(worktree, [path]).catch(() => [])
      if (!file || !known.has(lineOf(file))) return path
    }
    return undefined
  }

  /** Lets the program write these files. If they held nobody's work before, they hold none afterwards. */
  async write<T>(worktree: string, paths: string[], write: () => Promise<T>): Promise<T> {
    const isFree = await this.findChangedFile(worktree, paths).then(
      path => path === undefined,
      () => false,
    )
    const result = await write()
    // What git ignores by now is no work anyway, whatever becomes of it.
    if (isFree) await this.add(await this.describe(worktree, await this.#changes(worktree, paths)))
    return result
  }

  async #changes(worktree: string, within: string[] = []): Promise<string[]> {
    // Whatever the repository's settings hide counts as well.
    const everything = ['--untracked-files=all', '--ignore-submodules=none', '--no-renames']
    const status = ['status', '--porcelain', '-z', ...everything, '--', ...within]
    const { stdout } = await this.#tools.git(['--no-optional-locks', '--literal-pathspecs', '-C', worktree, ...status])
    return splitNul(stdout).map(entry => entry.slice('XY '.length))
  }
}

/** A file that somebody told git not to look at, which people do to keep changes of their own. */
async function findHiddenFile(git: GitRunner, worktree: string, within: string[] = []): Promise<string | undefined> {
  const { stdout } = await git(['--literal-pathspecs', '-C', worktree, 'ls-files', '-v', '-z', '--', ...within])
  const marked = splitNul(stdout).filter(entry => /^[a-zS]/.test(entry))
  if (marked.length === 0) return undefined
  // A sparse checkout marks what it leaves out with "S"; should such a file be there, git looks at it all the same.
  const config = await git(['-C', worktree, 'config', '--type=bool', '--default=false', 'core.sparseCheckout'])
  const isSparse = config.stdout.trim() === 'true'
  return marked.find(entry => !(isSparse && entry.startsWith('S')))?.slice('S '.length)
}
