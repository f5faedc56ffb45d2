import { mapStatus } from './changes.ts'
import { findReplaced } from './in-the-way.ts'
import { inBatches, LITERAL, onPaths, splitNul, type GitRunner } from './runner.ts'
import { isUntracked, StatusParser, TooManyFilesChangedError, type StatusEntry } from './status.ts'

export async function stageFiles(git: GitRunner, paths: string[]): Promise<void> {
  await onPaths(git, ['add'], paths)
}

export async function stageAllFiles(git: GitRunner): Promise<void> {
  await git(['add', '-A'])
}

// A reset with paths but without `HEAD` also works before the first commit, and does not end a merge.

export async function unstageFiles(git: GitRunner, paths: string[]): Promise<void> {
  await onPaths(git, ['reset', '-q'], paths)
}

export async function unstageAllFiles(git: GitRunner): Promise<void> {
  await git(['reset', '-q', '--', '.'])
}

/** Restores files from the index, or from `HEAD` if they are not staged. Staged changes stay. */
export async function revertFiles(git: GitRunner, paths: string[]): Promise<void> {
  const entries: StatusEntry[] = []
  // Git also tells of what is new in a folder that has taken the place of a file.
  const isMeant = new Set(paths)
  for (const batch of inBatches(paths)) {
    entries.push(...(await readChanges(git, batch)).filter(({ path }) => isMeant.has(path)))
  }
  await onPaths(git, ['clean', '-f', '-q'], pathsOf(entries, isUntracked))
  await restoreTracked(git, entries)
}

export async function revertAllFiles(git: GitRunner): Promise<void> {
  const entries = await readChanges(git, [])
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

async function readChanges(git: GitRunner, paths: string[]): Promise<StatusEntry[]> {
  const options = ['--no-optional-locks', '-c', 'diff.renames=false', '-c', 'status.renames=false', ...LITERAL]
  const parser = new StatusParser()
  const { stdout } = await git([...options, 'status', '-z', '-uall', '--', ...paths])
  parser.update(stdout)
  if (parser.tooManyFiles) throw new TooManyFilesChangedError()
  return parser.status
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
