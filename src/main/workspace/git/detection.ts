import {
  bareRefName,
  DEFAULT_REMOTE_NAME,
  findRemoteBranch,
  remoteNameFromQualifiedRef,
  type BranchInfo,
} from '#shared/git.ts'

import { readHeadName } from './branches.ts'
import { failureText } from './failure.ts'
import { askDefaultBranch, readRemotes } from './remotes.ts'
import type { GitRunner } from './runner.ts'

export interface RepositoryDetection {
  isGitRepo: boolean
  /** The branch that tasks start from, such as "origin/main". */
  baseRef: string
  /** The working copy's top folder. */
  rootPath: string
}

/** Git's messages for a repository without files to work on. Another repository inside would hide it from its users. */
const NO_WORKING_COPY = /cannot use bare repository|must be run in a work tree/
const NO_WORKING_COPY_TEXT =
  'This is a bare repository, or a folder inside one. It has no files to work on. Clone it, and add the clone.'

/** Examines a folder that is about to become a project. Throws git's own message when it cannot be examined. */
export async function detectRepository(
  git: GitRunner,
  authGit: GitRunner,
  folder: string,
): Promise<RepositoryDetection> {
  const { stdout } = await git(['rev-parse', '--is-inside-work-tree', '--show-toplevel']).catch((error: unknown) => {
    const message = failureText(error)
    if (message.includes('not a git repository')) return { stdout: '' }
    // All other messages are shown to the person.
    throw new Error(NO_WORKING_COPY.test(message) ? NO_WORKING_COPY_TEXT : message, { cause: error })
  })
  const [isInside, rootPath = folder] = stdout.split('\n')
  if (isInside !== 'true') return { isGitRepo: false, baseRef: 'main', rootPath: folder }

  const [remotes, headName] = await Promise.all([readRemotes(git), readHeadName(git)])
  const remote = (remotes.find(({ name }) => name === DEFAULT_REMOTE_NAME) ?? remotes[0])?.name
  if (remote === undefined)
    return { isGitRepo: true, baseRef: computeBaseRef(undefined, undefined, headName), rootPath }
  const branch = headName ?? (await askDefaultBranch(authGit, remote).catch(() => undefined))
  // With the remote's name first, "feature/x" can't be mistaken for branch "x" of a remote "feature".
  const baseRef = computeBaseRef(undefined, remote, branch && `${remote}/${branch}`)
  return { isGitRepo: true, baseRef, rootPath }
}

/** The first of both that names a branch, prefixed with its remote. A name with a "/" counts as having one already. */
export function computeBaseRef(baseRef?: string, remote?: string, branch?: string): string {
  const given = remote?.trim() ?? ''
  // An address is not a remote's name.
  const remoteName = /^[\w.-]*$/.test(given) ? given : DEFAULT_REMOTE_NAME
  const qualify = (name: string) => (remoteName === '' ? name : `${remoteName}/${name}`)
  const normalise = (value = '') => {
    const text = value.trim()
    if (text === '' || text.includes('://')) return undefined
    if (!text.includes('/')) return qualify(text)
    const [, first, name] = /^([^/]*)\/+(.+)$/.exec(text) ?? []
    return name && (first ? `${first}/${name}` : qualify(name))
  }
  return normalise(baseRef) ?? normalise(branch) ?? qualify('main')
}

/** The base ref of a new project: the default branch of its remote, if that branch is known here. */
export function resolveBaseRefFromRemoteDefault(found: {
  detectedBaseRef: string
  gitDefaultBranch: string
  branches: readonly BranchInfo[]
}): string {
  const remotes = found.branches.flatMap(branch => (branch.type === 'remote' ? [branch.remote] : []))
  const remote = remoteNameFromQualifiedRef(found.detectedBaseRef, remotes)
  const branch = bareRefName(found.gitDefaultBranch.trim(), remotes)
  if (remote === undefined || !findRemoteBranch(found.branches, branch, remote)) return found.detectedBaseRef
  return `${remote}/${branch}`
}
