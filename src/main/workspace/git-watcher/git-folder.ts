import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'

/**
 * Finds the folder of a working copy's repository, and in it the part for this copy alone, which is "" for the main
 * one.
 */
export function findGitFolder(workingCopy: string): { folder: string; ownGitDir: string } {
  const entry = join(workingCopy, '.git')
  if (statSync(entry).isDirectory()) return { folder: entry, ownGitDir: '' }
  // In a submodule or a worktree, `.git` and `commondir` are files that contain the path of a folder.
  const own = resolve(workingCopy, readFileSync(entry, 'utf8').replace('gitdir:', '').trim())
  const common = join(own, 'commondir')
  const folder = existsSync(common) ? resolve(own, readFileSync(common, 'utf8').trim()) : own
  return { folder, ownGitDir: relative(folder, own).replaceAll(sep, '/') }
}
