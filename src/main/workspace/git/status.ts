import type { FileChange, FullGitStatus } from '#shared/git.ts'

import type { IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import { readCurrentBranch } from './branches.ts'
import { mapStatus, parseNumstat, type LineCounts } from './changes.ts'
import type { GitRunner } from './runner.ts'
import { countUntrackedLines } from './untracked-lines.ts'

/** Nobody reads a longer list, and creating it would block the window. */
export const MAX_STATUS_FILES = 10_000

export class TooManyFilesChangedError extends Error {
  override readonly name = 'TooManyFilesChangedError'

  constructor() {
    super('Too many changed files')
  }
}

export interface StatusEntry {
  /** The state in the index, compared with `HEAD`. */
  x: string
  /** The state in the working copy, compared with the index. */
  y: string
  path: string
  /** The old path of a renamed or copied file. */
  rename?: string
}

/** Parses `git status -z` while it arrives, so that one with too many files can be stopped early. */
export class StatusParser {
  readonly status: StatusEntry[] = []
  tooManyFiles = false
  #rest = ''

  update(chunk: string): void {
    if (this.tooManyFiles) return
    const text = this.#rest + chunk
    let start = 0
    while (text.length >= start + 4) {
      const x = text.charAt(start)
      const y = text.charAt(start + 1)
      const pathEnd = text.indexOf('\0', start + 3)
      const moved = /[RC]/.test(x + y)
      const end = moved && pathEnd >= 0 ? text.indexOf('\0', pathEnd + 1) : pathEnd
      if (end < 0) break
      const path = text.slice(start + 3, pathEnd)
      const rename = moved ? text.slice(pathEnd + 1, end) : undefined
      start = end + 1
      // A path that ends with a slash is a repository of its own.
      if (path === '' || path.endsWith('/')) continue
      this.status.push({ x, y, path, rename })
      if (this.status.length > MAX_STATUS_FILES) {
        this.tooManyFiles = true
        return
      }
    }
    this.#rest = text.slice(start)
  }
}

export async function readFullStatus(git: GitRunner, ctx: IExecutionContext, fs: IFileSystem): Promise<FullGitStatus> {
  const readEntries = async () => {
    const entries = await streamStatus(ctx)
    const untracked = entries.filter(isUntracked).map(entry => entry.path)
    return { entries, lines: await countUntrackedLines(ctx, fs, untracked) }
  }
  const [{ entries, lines }, staged, unstaged, currentBranch] = await Promise.all([
    readEntries(),
    git(['diff', '--numstat', '-z', '--cached']).catch((error: unknown) => ({ stdout: '', error })),
    // Without refreshing the index, for which git would lock it while an agent may be committing.
    git(['-c', 'diff.autoRefreshIndex=false', 'diff', '--numstat', '-z']).catch(() => ({ stdout: '' })),
    readCurrentBranch(git),
  ])
  // A failed status has no entries either. Shown as "nothing changed" it could cost somebody their work.
  if (entries.length === 0 && 'error' in staged) throw staged.error
  return { ...listChanges(entries, parseNumstat(staged.stdout), parseNumstat(unstaged.stdout), lines), currentBranch }
}

async function streamStatus(ctx: IExecutionContext): Promise<StatusEntry[]> {
  const parser = new StatusParser()
  await ctx.execStreaming('git', ['--no-optional-locks', 'status', '-z', '-uall'], chunk => {
    parser.update(chunk)
    return !parser.tooManyFiles
  })
  if (parser.tooManyFiles) throw new TooManyFilesChangedError()
  return parser.status
}

export function isUntracked(entry: StatusEntry): boolean {
  return entry.y === '?'
}

function listChanges(
  entries: StatusEntry[],
  stagedLines: Map<string, LineCounts>,
  unstagedLines: Map<string, LineCounts>,
  untrackedLines: Map<string, number>,
): Omit<FullGitStatus, 'currentBranch'> {
  const staged: FileChange[] = []
  const unstaged: FileChange[] = []
  let totalAdded = 0
  let totalDeleted = 0
  for (const entry of entries) {
    const { x, y, path, rename: oldPath } = entry
    const change = { path, oldPath, status: mapStatus(x + y), additions: 0, deletions: 0 }
    if (isUntracked(entry)) {
      unstaged.push({ ...change, additions: untrackedLines.get(path) ?? 0 })
      continue
    }
    if (x !== ' ') {
      const counted = { ...change, ...stagedLines.get(path) }
      staged.push(counted)
      totalAdded += counted.additions
      totalDeleted += counted.deletions
    }
    if (y !== ' ') unstaged.push({ ...change, ...unstagedLines.get(path) })
  }
  return { staged, unstaged, totalAdded, totalDeleted }
}

/** One record for each path. A file that is changed in the index and again in the working copy has the sum of both. */
export function mergeChanges({ staged, unstaged }: Pick<FullGitStatus, 'staged' | 'unstaged'>): FileChange[] {
  const merged = new Map(staged.map(change => [change.path, change]))
  for (const change of unstaged) {
    const { additions = 0, deletions = 0 } = merged.get(change.path) ?? {}
    merged.set(change.path, {
      ...change,
      additions: additions + change.additions,
      deletions: deletions + change.deletions,
    })
  }
  return [...merged.values()]
}
