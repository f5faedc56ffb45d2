import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'

/** Where the repository of a working copy lies, and which part of it is the copy's own: "" for the main one. */
export function findGitFolder(workingCopy: string): { folder: string; ownGitDir: string } {
  const entry = join(workingCopy, '.git')
  if (statSync(entry).isDirectory()) return { folder: entry, ownGitDir: '' }
  // In a submodule or a further worktree, this and the next are files that name a folder.
  const own = resolve(workingCopy, readFileSync(entry, 'utf8').replace('gitdir:', '').trim())
  const common = join(own, 'commondir')
  const folder = existsSync(common) ? resolve(own, readFileSync(common, 'utf8').trim()) : own
  return { folder, ownGitDir: relative(folder, own).replaceAll(sep, '/') }
}
