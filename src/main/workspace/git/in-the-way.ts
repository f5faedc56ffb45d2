import { onPaths, splitNul, type GitRunner } from './runner.ts'

/**
 * Finds those of the files that git is about to write that would replace something untracked, at their path or at that
 * of a folder around them. Git would delete it, and there is no other copy. `which` are options of `git ls-files` that
 * limit what counts.
 */
export async function findBarred(git: GitRunner, paths: string[], which: string[] = []): Promise<string[]> {
  const others = ['ls-files', '-z', '--others', ...which]
  const [there, around] = await Promise.all([
    onPaths(git, others, paths),
    // Lists a folder without tracked files only by its name, since it may contain many other files.
    onPaths(git, [...others, '--directory'], [...new Set(paths.flatMap(foldersAround))]),
  ])
  const places = new Set(splitNul(there).flatMap(path => [path, ...foldersAround(path)]))
  const files = new Set(splitNul(around))
  return paths.filter(path => places.has(path) || foldersAround(path).some(folder => files.has(folder)))
}

/**
 * Finds the tracked files that were replaced by a repository or a folder with untracked files, or whose folder was
 * replaced by an untracked file. `among` limits the search to some paths.
 */
export async function findReplaced(git: GitRunner, among?: string[]): Promise<string[]> {
  const command = ['diff-files', '--raw', '-z', '--diff-filter=DT']
  const items = splitNul(among ? await onPaths(git, command, among) : (await git(command)).stdout)
  const pathsOf = (kind: RegExp) => items.filter((_, index) => kind.test(items[index - 1] ?? ''))
  const repositories = pathsOf(/^:\d+ 160000 .* T$/)
  return [...(await findBarred(git, pathsOf(/^:.* D$/))), ...repositories]
}

/** `a/b/c` → `a/b`, `a` */
function foldersAround(path: string): string[] {
  const parts = path.split('/')
  return parts.slice(1).map((_, index) => parts.slice(0, -1 - index).join('/'))
}
