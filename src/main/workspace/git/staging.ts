import { mapStatus } from './changes.ts'
import { findBarred } from './in-the-way.ts'
import { inBatches, LITERAL, onPaths, splitNul, type GitRunner } from './runner.ts'
import { isUntracked, StatusParser, TooManyFilesChangedError, type StatusEntry } from './status.ts'

export async function stageFiles(git: GitRunner, paths: string[]): Promise<void> {
  await onPaths(git, ['add'], paths)
}

export async function stageAllFiles(git: GitRunner): Promise<void> {
  await git(['add', '-A'])
}

// A reset that names paths and no `HEAD` also works before the first commit, and leaves a merge going on.

export async function unstageFiles(git: GitRunner, paths: string[]): Promise<void> {
  await onPaths(git, ['reset', '-q'], paths)
}

export async function unstageAllFiles(git: GitRunner): Promise<void> {
  await git(['reset', '-q', '--', '.'])
}

/** Takes back what was changed since it was staged, or since `HEAD`; what is staged stays. */
export async function revertFiles(git: GitRunner, paths: string[]): Promise<void> {
  const entries: StatusEntry[] = []
  for (const batch of inBatches(paths)) entries.push(...(await readChanges(git, batch)))
  await onPaths(git, ['clean', '-f', '-q'], pathsOf(entries, isUntracked))
  await restoreTracked(git, entries)
}

export async function revertAllFiles(git: GitRunner): Promise<void> {
  const entries = await readChanges(git, [])
  // First: with an older `.gitignore` it would remove files that git ignored until now, and nobody saw in the list.
  // Once forced, it removes folders too, but no repository inside this one: a worktree may lie there.
  await git(['clean', '-f', '-d', '-q'])
  await restoreTracked(git, entries)
}

const isConflicted = (entry: StatusEntry) => mapStatus(entry.x + entry.y) === 'conflicted'
/** Named by `git add --intent-to-add`: the index has its path, but not its text. */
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

/** Leaves a file as it is that has made room for something new, and says so once the others are done. */
async function restoreTracked(git: GitRunner, changes: StatusEntry[]): Promise<void> {
  const replaced = await findReplaced(git, changes)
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

/** The files that gave way to a folder with something new in it, or with their own folder to a new file. */
async function findReplaced(git: GitRunner, entries: StatusEntry[]): Promise<Set<string>> {
  const gone = pathsOf(entries, ({ y }) => y === 'D')
  const changed = pathsOf(entries, ({ y }) => y === 'T')
  const [barred, raw] = await Promise.all([findBarred(git, gone), onPaths(git, ['diff-files', '--raw', '-z'], changed)])
  // Another repository lies there.
  const repositories = splitNul(raw).filter((_, index, items) => /^:\d+ 160000 /.test(items[index - 1] ?? ''))
  return new Set([...barred, ...repositories])
}
