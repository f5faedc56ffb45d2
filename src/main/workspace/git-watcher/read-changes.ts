import type { GitRefChange, GitWorkspaceChange } from '#shared/events.ts'
import { branchRef, remoteRef, type ObjectRef } from '#shared/git.ts'

/**
 * Whether a folder in a repository contains files that are read below. Most of a repository's files are in other
 * folders.
 */
export function isTelling(folder: string): boolean {
  return /^(refs(\/.*)?|logs|reftable|worktrees(\/[^/]+(\/(logs|reftable))?)?)$/.test(folder)
}

/**
 * In repositories with this file, git keeps all references and their logs in the files that it lists. Worktrees have such
 * a list too, for their `HEAD`.
 */
const REFTABLE = 'reftable/tables.list'

/** Returns what the changed files tell about branches and remotes. `gitDir` belongs to the project's folder. */
export function readRefChanges(files: ReadonlySet<string>, gitDir: string): Omit<GitRefChange, 'projectId'>[] {
  const local = namesBelow('refs/heads/', files)
  const remote = namesBelow('refs/remotes/', files)
  // These files hold many references, so they do not tell which ones have changed.
  const isPacked = ['packed-refs', REFTABLE, inGitDir(gitDir, REFTABLE)].some(name => files.has(name))
  const changes: Omit<GitRefChange, 'projectId'>[] = []
  if (isPacked || local.length > 0 || files.has(inGitDir(gitDir, 'HEAD'))) {
    changes.push({ kind: 'local-refs', ...listed(local.map(branch => branchRef({ type: 'local', branch }))) })
  }
  if (isPacked || remote.length > 0) {
    const names = remote.map(name => /^([^/]+)\/(.+)$/.exec(name) ?? [])
    const refs = names.flatMap(([, remoteName, branch]) => (remoteName && branch ? remoteRef(remoteName, branch) : []))
    changes.push({ kind: 'remote-refs', ...listed(refs) })
  }
  if (files.has('config')) changes.push({ kind: 'config' })
  return changes
}

/** Returns what the changed files tell about the working copy with this `gitDir`. */
export function readWorkspaceChanges(files: ReadonlySet<string>, gitDir: string): GitWorkspaceChange['kind'][] {
  const kinds: GitWorkspaceChange['kind'][] = []
  if (files.has(inGitDir(gitDir, 'index'))) kinds.push('index')
  // `HEAD` contains the name of a branch, so a commit does not change it. But it changes the log.
  if (['HEAD', 'logs/HEAD', REFTABLE].some(name => files.has(inGitDir(gitDir, name)))) kinds.push('head')
  return kinds
}

function inGitDir(gitDir: string, name: string): string {
  return gitDir === '' ? name : `${gitDir}/${name}`
}

function namesBelow(folder: string, files: ReadonlySet<string>): string[] {
  return [...files].filter(file => file.startsWith(folder)).map(file => file.slice(folder.length))
}

function listed(changedRefs: ObjectRef[]): Pick<GitRefChange, 'changedRefs'> {
  return changedRefs.length > 0 ? { changedRefs } : {}
}
