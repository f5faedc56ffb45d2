import type { FileChange } from '#shared/git.ts'

import { splitNul, type GitRunner } from './runner.ts'

/** Nobody reads a longer list, and creating it would block the window. */
export const MAX_CHANGES = 10_000

/** The top folder of the working copy. Like the paths of all folders here it ends with a slash. */
export const TOP_FOLDER = './'

export function isFolder(path: string): boolean {
  return path.endsWith('/')
}

export function isInside(path: string, folder: string): boolean {
  return folder === TOP_FOLDER || path.startsWith(folder)
}

/** `foldChanges` for changes that are not staged. The folders that git does not know at all are tried first. */
export async function foldUnstaged(git: GitRunner, changes: FileChange[]): Promise<FileChange[]> {
  if (changes.length <= MAX_CHANGES) return changes
  const { stdout } = await git(['ls-files', '-z', '--others', '--exclude-standard', '--directory'])
  return foldChanges(changes, splitNul(stdout).filter(isFolder))
}

/**
 * If there are more changes than can be listed, replaces those in the largest folders by one entry for each folder.
 * `candidates` are folders that don't lie in each other, and that are better replaced than others. Conflicts always
 * stay, since each has to be solved.
 */
export function foldChanges(
  changes: FileChange[],
  candidates: string[] = [],
  maxChanges: number = MAX_CHANGES,
): FileChange[] {
  const topFolders = new Set(changes.map(({ path }) => path.slice(0, path.indexOf('/') + 1)).filter(isFolder))
  let folded = changes
  for (const folders of [candidates, [...topFolders], [TOP_FOLDER]]) {
    const excess = folded.length - maxChanges
    if (excess > 0) folded = fold(folded, chooseFolders(folded, folders, excess))
  }
  return folded
}

const isFoldable = ({ status }: FileChange) => status !== 'conflicted'

function parentOf(path: string): string {
  const end = path.lastIndexOf('/', path.length - 2)
  return end < 0 ? TOP_FOLDER : path.slice(0, end + 1)
}

/** The folder itself and all folders around it. */
function* foldersFrom(folder: string): Generator<string> {
  for (; folder !== TOP_FOLDER; folder = parentOf(folder)) yield folder
  yield TOP_FOLDER
}

/** Chooses the largest of these folders, or the folder in it that has most of its changes, until `excess` are saved. */
function chooseFolders(changes: FileChange[], candidates: string[], excess: number): Set<string> {
  const direct = new Map<string, number>()
  for (const { path } of changes.filter(isFoldable)) {
    const folder = parentOf(path)
    direct.set(folder, (direct.get(folder) ?? 0) + 1)
  }
  const counts = new Map<string, number>()
  for (const [folder, count] of direct) {
    for (const around of foldersFrom(folder)) counts.set(around, (counts.get(around) ?? 0) + count)
  }
  const countOf = (folder: string) => counts.get(folder) ?? 0
  const inside = Map.groupBy(
    [...counts.keys()].filter(folder => folder !== TOP_FOLDER),
    parentOf,
  )
  const chosen = new Set<string>()
  for (;;) {
    const largest = candidates.filter(folder => countOf(folder) > 1).toSorted((a, b) => countOf(b) - countOf(a))
    if (largest.length === 0) return chosen
    for (let folder of largest) {
      if (excess <= 0) return chosen
      for (let next: string | undefined = folder; next !== undefined;) {
        folder = next
        const half = countOf(folder) / 2
        next = inside.get(folder)?.find(item => countOf(item) > half)
      }
      const saved = countOf(folder) - 1
      for (const around of foldersFrom(folder)) counts.set(around, countOf(around) - saved)
      inside.delete(folder)
      chosen.add(folder)
      excess -= saved
    }
  }
}

function fold(changes: FileChange[], folders: Set<string>): FileChange[] {
  const outermost = new Map<string, string | undefined>()
  const findFolder = (path: string) => {
    const parent = parentOf(path)
    if (!outermost.has(parent))
      outermost.set(
        parent,
        [...foldersFrom(parent)].findLast(item => folders.has(item)),
      )
    return outermost.get(parent)
  }
  const entries = new Map<string, FileChange & { fileCount: number }>()
  return changes.flatMap(change => {
    const path = isFoldable(change) ? findFolder(change.path) : undefined
    if (path === undefined) return [change]
    const { status, additions, deletions, fileCount = 1 } = change
    const known = entries.get(path)
    if (!known) {
      const entry = { path, status, additions, deletions, fileCount }
      entries.set(path, entry)
      return [entry]
    }
    if (known.status !== status) known.status = 'modified'
    known.additions += additions
    known.deletions += deletions
    known.fileCount += fileCount
    return []
  })
}
