import { mapStatus } from './changes.ts'
import { failureText, whenRefused } from './failure.ts'
import { foldUnstaged, isFolder, isInside, TOP_FOLDER } from './folders.ts'
import { findReplaced } from './in-the-way.ts'
import { inBatches, LITERAL, onPaths, splitNul, type GitRunner } from './runner.ts'
import { isUntracked, listChanges, StatusParser, type StatusEntry } from './status.ts'

/** Stages these files and folders. Returns unsolved files that were left out, as `stageAllFiles` does. */
export async function stageFiles(git: GitRunner, paths: string[]): Promise<string[]> {
  const files = paths.filter(path => !isFolder(path))
  // Whoever stages a single file means it as it is.
  const unsolved = paths.length > 1 ? await findMarked(git, files) : []
  const meant = files.filter(path => !unsolved.includes(path))
  await onPaths(git, ['add'], meant).catch(async (error: unknown) => {
    if (!failureText(error).includes('did not match any files')) throw error
    // An agent has deleted a new file meanwhile, for which git refuses all others.
    await onPaths(git, ['add'], await findUnstaged(git, meant))
  })
  for (const folder of paths.filter(isFolder)) {
    const { status, ownRepositories } = await readChanges(git, [folder])
    const marked = await findMarked(git, pathsOf(status, isConflicted))
    await stageAllBut(git, { folders: ownRepositories, files: marked }, folder)
    unsolved.push(...marked)
  }
  return unsolved
}

/**
 * Stages what the status lists, except for folders that stand for too many files. Unsolved files that still hold
 * conflict marks are left out too, and returned.
 */
export async function stageAllFiles(git: GitRunner): Promise<{ count: number; unsolved: string[] }> {
  const { status, ownRepositories } = await readChanges(git, [])
  const changes = await foldUnstaged(git, listChanges(status).unstaged)
  const folders = changes.map(({ path }) => path).filter(isFolder)
  if (folders.includes(TOP_FOLDER)) return { count: 0, unsolved: [] }
  const unsolved = await findMarked(git, pathsOf(status, isConflicted))
  const others = ownRepositories.filter(path => !folders.some(folder => isInside(path, folder)))
  await stageAllBut(git, { folders: [...folders, ...others], files: unsolved })
  return { count: changes.length - folders.length - unsolved.length, unsolved }
}

/** Names what to leave out, not what to stage: a file that is deleted meanwhile would make git refuse all others. */
async function stageAllBut(
  git: GitRunner,
  leftOut: { folders: string[]; files: string[] },
  folder = TOP_FOLDER,
): Promise<void> {
  const only = folder === TOP_FOLDER ? [] : [`:(top,literal)${folder}`]
  const exceptions = [
    ...leftOut.folders.map(path => `:(exclude,top,literal)${path.replace(/\/$/, '')}`),
    ...leftOut.files.map(path => `:(exclude,top,glob)${asPattern(path)}`),
  ]
  if (inBatches(exceptions).length > 1) throw new Error('Too many files would have to be left out. Stage some by name.')
  await git(['add', '-A', '--', ...only, ...exceptions])
}

/**
 * A pattern that matches only this file. An unsolved file has up to three entries in the index, and for an exact path git
 * 2.45 and newer leaves out only the first one. A path without any escaped character counts as exact.
 */
function asPattern(path: string): string {
  return path.replaceAll(/^[^*?[\\]|[*?[\\]/gu, found => `\\${found}`)
}

/** Finds the files that git does not commit before somebody has solved their conflict. */
export async function readUnsolved(git: GitRunner): Promise<string[]> {
  return [...new Set(splitNul((await git(['diff', '--name-only', '--diff-filter=U', '-z'])).stdout))]
}

/** Returns those of the files that have something to stage. */
async function findUnstaged(git: GitRunner, paths: string[]): Promise<string[]> {
  const found: string[] = []
  for (const batch of inBatches(paths)) {
    const { status } = await readChanges(git, batch)
    found.push(...listChanges(status).unstaged.map(({ path }) => path))
  }
  return found
}

/** Returns those of the files that are unsolved and still hold conflict marks. */
async function findMarked(git: GitRunner, paths: string[]): Promise<string[]> {
  if (paths.length === 0) return []
  const isMeant = new Set(paths)
  const unsolved = (await readUnsolved(git)).filter(path => isMeant.has(path))
  const marked: string[] = []
  for (const batch of inBatches(unsolved)) {
    const search = ['grep', '--no-color', '-l', '-z', '-I', '-E', '^(<<<<<<<|>>>>>>>) ', '--', ...batch]
    // Git fails if it finds nothing.
    marked.push(...splitNul((await git([...LITERAL, ...search]).catch(whenRefused({ stdout: '' }))).stdout))
  }
  return marked
}

// A reset with paths but without `HEAD` also works before the first commit, and does not end a merge.

export async function unstageFiles(git: GitRunner, paths: string[]): Promise<void> {
  await onPaths(git, ['reset', '-q'], paths)
}

export async function unstageAllFiles(git: GitRunner): Promise<void> {
  await git(['reset', '-q', '--', '.'])
}

/** Restores files and folders from the index, or from `HEAD` if they are not staged. Staged changes stay. */
export async function revertFiles(git: GitRunner, paths: string[]): Promise<void> {
  const folders = paths.filter(isFolder)
  await onPaths(git, ['clean', '-f', '-d', '-q'], folders)
  const entries: StatusEntry[] = []
  // Git also tells of what is new in a folder that has taken the place of a file.
  const files = new Set(paths)
  const isMeant = ({ path }: StatusEntry) => files.has(path) || folders.some(folder => isInside(path, folder))
  for (const batch of inBatches(paths)) entries.push(...(await readChanges(git, batch)).status.filter(isMeant))
  await onPaths(git, ['clean', '-f', '-q'], pathsOf(entries, isUntracked))
  await restoreTracked(git, entries)
}

export async function revertAllFiles(git: GitRunner): Promise<void> {
  const { status: entries } = await readChanges(git, [])
  // Cleans first: with an older `.gitignore` this would delete files that git ignored until now, and that the person
  // did not see in the list. `-f` also deletes folders, but not repositories inside this one, such as worktrees.
  await git(['clean', '-f', '-d', '-q'])
  await restoreTracked(git, entries)
}

const isConflicted = (entry: StatusEntry) => mapStatus(entry.x + entry.y) === 'conflicted'
/** Whether the file was added by `git add --intent-to-add`: its path is in the index, but not its text. */
const isAnnounced = (entry: StatusEntry) => entry.y === 'A' && !isConflicted(entry)
const isChanged = (entry: StatusEntry) => /[MDT]/.test(entry.y) && !isConflicted(entry)

const pathsOf = (entries: StatusEntry[], test: (entry: StatusEntry) => boolean) =>
  entries.filter(test).map(entry => entry.path)

async function readChanges(git: GitRunner, paths: string[]): Promise<StatusParser> {
  const options = ['--no-optional-locks', '-c', 'diff.renames=false', '-c', 'status.renames=false', ...LITERAL]
  const parser = new StatusParser()
  const { stdout } = await git([...options, 'status', '-z', '-uall', '--', ...paths])
  parser.update(stdout)
  return parser
}

/** Restores tracked files, except those that new files have replaced. For these it throws after all others are done. */
async function restoreTracked(git: GitRunner, changes: StatusEntry[]): Promise<void> {
  const gone = pathsOf(changes, ({ y }) => y === 'D' || y === 'T')
  const replaced = new Set(await findReplaced(git, gone))
  const entries = changes.filter(({ path }) => !replaced.has(path))
  await onPaths(git, ['checkout', '-q'], pathsOf(entries, isChanged))

  const conflicted = pathsOf(entries, isConflicted)
  const inHead = new Set(splitNul(await onPaths(git, ['ls-tree', '-z', '--name-only', 'HEAD'], conflicted)))
  const withoutText = [...conflicted.filter(path => !inHead.has(path)), ...pathsOf(entries, isAnnounced)]
  await onPaths(git, ['checkout', '-q', 'HEAD'], [...inHead])
  await onPaths(git, ['rm', '-q', '-f'], withoutText)
  if (replaced.size > 0) {
    throw new Error(`New files are in the place of these, which stay as they are: ${[...replaced].join(', ')}`)
  }
}
