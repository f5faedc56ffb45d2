import { inBatches, splitNul, type GitRunner } from '../git/index.ts'
import type { Tools } from './file-lookup.ts'
import { inTurn } from './turns.ts'

export interface OwnFile {
  /** Relative to the worktree, with "/" between names. */
  path: string
  /** The hash that git gives to the content. */
  hash: string
}

/**
 * A file in the pool's folder. It lists the files that the program itself has put into the worktrees there. A file with
 * the same path and content does not count as somebody's work, in any of these worktrees.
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

/** For a question about many files that fails if it can't be answered for one of them. */
export function halve<T>(list: T[]): [T[], T[]] {
  const middle = Math.ceil(list.length / 2)
  return [list.slice(0, middle), list.slice(middle)]
}

/** New files that Finder and Explorer have written into the folders that they have shown, in git's short status. */
const BY_FILE_MANAGERS = /^\?\? (.*\/)?(\.DS_Store|Thumbs\.db|desktop\.ini)$/is

/** Takes the place of the hash for a link, whose target does not belong to the worktree. */
const LINK = 'link'

export class OwnFiles {
  readonly #tools: Tools
  readonly #list: string

  constructor(tools: Tools, pool: string) {
    this.#tools = tools
    this.#list = tools.files.paths.join(pool, LIST)
  }

  add(files: OwnFile[]): Promise<void> {
    const { host } = this.#tools
    // Agents of several worktrees may start at the same time.
    return inTurn(`${host.machine}:${this.#list}`, () => host.addLinesAbsolute(this.#list, files.map(lineOf)))
  }

  /** Whether the path has a file that the program put there, with its content unchanged. */
  async has(worktree: string, path: string): Promise<boolean> {
    return (await this.#findUnknown((await this.#read()).known, worktree, [path])) === undefined
  }

  /** Returns one of these files that is not as the program has put it there. Runs few gits, however many files it are. */
  async #findUnknown(known: Set<string>, worktree: string, paths: string[]): Promise<string | undefined> {
    try {
      return (await this.describe(worktree, paths)).find(file => !known.has(lineOf(file)))?.path
    } catch {
      // A deleted file has no hash, and counts as a change.
      if (paths.length === 1) return paths[0]
      const [first, second] = halve(paths)
      return (await this.#findUnknown(known, worktree, first)) ?? this.#findUnknown(known, worktree, second)
    }
  }

  /** The paths and hashes of files in a worktree. Throws when one is missing. */
  async describe(worktree: string, paths: string[]): Promise<OwnFile[]> {
    const { git, files } = this.#tools
    const top = await files.realPath(worktree)
    const places = paths.map(path => files.paths.join(top, path))
    const found = await Promise.all(places.map(files.realPath))
    const links = new Set(paths.filter((_, index) => found[index] !== places[index]))
    const hashed = await hashFiles(
      git,
      worktree,
      paths.filter(path => !links.has(path)),
    )
    return [...hashed, ...[...links].map(path => ({ path, hash: LINK }))]
  }

  /**
   * Returns the first file of a worktree whose content is not in git, except for the program's own files. Ignored files
   * can be made again and do not count, except for copied files and those in `precious`.
   */
  async findChangedFile(worktree: string, precious: string[]): Promise<string | undefined> {
    const [hidden, changes] = await Promise.all([
      findHiddenFile(this.#tools.git, worktree),
      this.#findChanges(worktree, [], precious),
    ])
    return hidden ?? this.#findForeign(worktree, changes)
  }

  /**
   * Runs `write`, which writes these files for the program. If they held nobody's work before, they do not count as
   * work afterwards.
   */
  async write<T>(worktree: string, paths: string[], write: () => Promise<T>): Promise<T> {
    const isFree = await this.#findChanges(worktree, paths)
      .then(changes => this.#findForeign(worktree, changes))
      .then(
        foreign => foreign === undefined,
        () => false,
      )
    const result = await write()
    if (isFree) await this.add(await this.describe(worktree, await this.#findChanges(worktree, paths)))
    return result
  }

  async #findForeign(worktree: string, changes: string[]): Promise<string | undefined> {
    const { known, paths } = await this.#read()
    const foreign = changes.find(path => !paths.has(path))
    if (foreign !== undefined || changes.length === 0) return foreign
    return this.#findUnknown(known, worktree, changes)
  }

  /** Lists all files that may be work, in the whole worktree or only among `within`. */
  async #findChanges(worktree: string, within: string[], precious: string[] = []): Promise<string[]> {
    const isHeldBack = this.#tools.isHeldBack(await this.#tools.files.realPath(worktree))
    const options = isHeldBack ? ({ gitRuns: 'nothing' } as const) : undefined
    const git = (...args: string[]) => this.#tools.git(['--literal-pathspecs', '-C', worktree, ...args], options)
    // Includes everything that the repository's settings would hide.
    const everything = ['--untracked-files=all', '--ignore-submodules=none', '--no-renames']
    const [status, { paths }] = await Promise.all([
      git('--no-optional-locks', 'status', '--porcelain', '-z', ...everything, '--', ...within),
      this.#read(),
    ])
    const changes = splitNul(status.stdout)
      .filter(entry => !BY_FILE_MANAGERS.test(entry))
      .map(entry => entry.slice('XY '.length))
    const looked = new Set([...paths].filter(path => within.length === 0 || within.includes(path)).concat(precious))
    for (const batch of inBatches([...looked])) {
      const ignored = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--', ...batch]
      // Only exact matches, since a folder would stand for all files in it.
      changes.push(...splitNul((await git(...ignored)).stdout).filter(path => looked.has(path)))
    }
    return changes
  }

  async #read(): Promise<{ known: Set<string>; paths: Set<string> }> {
    const known = new Set(await this.#tools.host.readLinesAbsolute(this.#list))
    const paths = new Set([...known].map(line => line.slice(line.indexOf(' ') + 1)))
    paths.delete('')
    return { known, paths }
  }
}

/** Finds a file that somebody has marked so that git ignores its changes, which people do to keep local changes. */
async function findHiddenFile(git: GitRunner, worktree: string): Promise<string | undefined> {
  const { stdout } = await git(['-C', worktree, 'ls-files', '-v', '-z'])
  const marked = splitNul(stdout).filter(entry => /^[a-zS]/.test(entry))
  if (marked.length === 0) return undefined
  // A sparse checkout marks excluded files with "S", but git still notices changes in them if they exist.
  const config = await git(['-C', worktree, 'config', '--type=bool', '--default=false', 'core.sparseCheckout'])
  const isSparse = config.stdout.trim() === 'true'
  return marked.find(entry => !(isSparse && entry.startsWith('S')))?.slice('S '.length)
}
