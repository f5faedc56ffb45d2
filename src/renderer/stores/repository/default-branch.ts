import { bareRefName, findLocalBranch, findRemoteBranch, type BranchInfo, type GitRemote } from '#shared/git.ts'

/** The default branch that the person chose in the project's settings. */
export type DefaultBranchPreference =
  | { type: 'local'; branch: string }
  | { type: 'remote'; branch: string; remote: GitRemote }

interface Repository {
  branches: readonly BranchInfo[]
  remotes: readonly GitRemote[]
  configuredRemote: GitRemote
  /** The remote's default branch, without the remote's name. */
  gitDefaultBranch: string
}

const USUAL_NAMES = ['main', 'master', 'develop', 'trunk']

/** Returns the branch that new tasks start from by default. */
export function resolveDefaultBranch(
  preference: DefaultBranchPreference | undefined,
  { branches, remotes, configuredRemote, gitDefaultBranch }: Repository,
  baseRef = '',
): BranchInfo | undefined {
  const findOnRemote = (name: string) => findRemoteBranch(branches, name, configuredRemote.name)
  const find = (name: string): BranchInfo | undefined => findLocalBranch(branches, name) ?? findOnRemote(name)
  const findPreferred = () => {
    if (preference?.type === 'local') return find(preference.branch)
    return preference && findRemoteBranch(branches, preference.branch, preference.remote.name)
  }
  return (
    findPreferred() ??
    findOnRemote(bareRefName(gitDefaultBranch.trim(), remotes)) ??
    find(bareRefName(baseRef.trim(), remotes)) ??
    USUAL_NAMES.map(find).find(branch => branch !== undefined)
  )
}
