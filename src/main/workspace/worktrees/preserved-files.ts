import { posix } from 'node:path'

import { inBatches, splitNul, type GitRunner } from '../git/index.ts'
import type { Tools } from './file-lookup.ts'
import { hashFiles, type OwnFile } from './own-files.ts'

interface Search {
  patterns: string[]
  repoPath: string
  /** The commit that the worktree starts from. */
  commit: string
  /** Folders in which other worktrees lie. */
  poolFolders: string[]
}

/**
 * The files of the main checkout that a worktree gets. The patterns and the commit may be a stranger's: no match lies
 * outside the repository, and none would be written through a link that the commit brings along.
 */
export async function findPreservedFiles({ git, files, host }: Tools, search: Search): Promise<OwnFile[]> {
  const { patterns, repoPath, commit, poolFolders } = search
  const inside = (await findMatches({ files, host }, patterns, repoPath)).filter(match => {
    const path = files.paths.join(repoPath, match)
    return !poolFolders.some(pool => path.startsWith(pool + files.paths.sep))
  })
  const isFile = await Promise.all(
    inside.map(async match => {
      const entry = await host.statAbsolute(files.paths.join(repoPath, match)).catch(() => undefined)
      return entry?.type === 'file'
    }),
  )
  const matches = inside.filter((_, index) => isFile[index])
  const [links, hashed] = await Promise.all([
    findLinks(git, commit, [...new Set(matches.flatMap(withParents))]),
    hashFiles(git, repoPath, matches),
  ])
  return hashed.filter(({ path }) => !withParents(path).some(part => links.has(part)))
}

/** What the patterns name in a working copy, and nothing around it. */
export async function findMatches(
  { files, host }: Pick<Tools, 'files' | 'host'>,
  patterns: string[],
  folder: string,
): Promise<string[]> {
  const found = await Promise.all(patterns.map(pattern => host.globAbsolute(pattern, { cwd: folder, dot: true })))
  return [...new Set(found.flat().map(match => posix.normalize(match)))].filter(match => {
    const parts = match.split('/')
    return !files.paths.isAbsolute(match) && parts[0] !== '..' && !parts.includes('.git')
  })
}

export async function copyPreservedFiles(
  { files, host }: Tools,
  copying: { preserved: OwnFile[]; repoPath: string; targetPath: string; onlyMissing: boolean },
): Promise<void> {
  const { preserved, repoPath, targetPath, onlyMissing } = copying
  for (const { path } of preserved) {
    const destination = files.paths.join(targetPath, path)
    if (onlyMissing && (await files.exists(destination))) continue
    await host.mkdirAbsolute(files.paths.dirname(destination), { recursive: true })
    await host.copyFileAbsolute(files.paths.join(repoPath, path), destination)
  }
}

/** `a/b/c` → `a/b/c`, `a/b`, `a` */
function withParents(path: string): string[] {
  const parent = posix.dirname(path)
  return parent === '.' ? [path] : [path, ...withParents(parent)]
}

async function findLinks(git: GitRunner, commit: string, paths: string[]): Promise<Set<string>> {
  const links = new Set<string>()
  for (const batch of inBatches(paths)) {
    const { stdout } = await git(['ls-tree', '-z', commit, '--', ...batch])
    for (const entry of splitNul(stdout)) {
      if (entry.startsWith('120000 ')) links.add(entry.slice(entry.indexOf('\t') + 1))
    }
  }
  return links
}
