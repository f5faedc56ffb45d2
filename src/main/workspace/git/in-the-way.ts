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

/** `a/b/c` → `a/b`, `a` */
function foldersAround(path: string): string[] {
  const parts = path.split('/')
  return parts.slice(1).map((_, index) => parts.slice(0, -1 - index).join('/'))
}
