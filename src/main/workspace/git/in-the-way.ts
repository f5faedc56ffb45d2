import { onPaths, splitNul, type GitRunner } from './runner.ts'

/**
 * Of the files that git is about to write, finds those in whose place, or in that of a folder around them, something
 * lies that git does not track. Git would clear it away, and there is no other copy. `which` holds options of
 * `git ls-files` that limit what counts.
 */
export async function findBarred(git: GitRunner, paths: string[], which: string[] = []): Promise<string[]> {
  const others = ['ls-files', '-z', '--others', ...which]
  const [there, around] = await Promise.all([
    onPaths(git, others, paths),
    // A folder in which nothing is tracked stands for its content: there may be much beside these files.
    onPaths(git, [...others, '--directory'], [...new Set(paths.flatMap(foldersAround))]),
  ])
  const places = new Set(splitNul(there).flatMap(path => [path, ...foldersAround(path)]))
  const files = new Set(splitNul(around))
  return paths.filter(path => places.has(path) || foldersAround(path).some(folder => files.has(folder)))
}

/** `a/b/c` → `a/b`, `a` */
function foldersAround(path: string): string[] {
  const parts = path.split('/')
  return parts.slice(1).map((_, index) => parts.slice(0, -1 - index).join('/'))
}
