export interface GitRemote {
  name: string
  /** Empty when it is not known. */
  url: string
}

export interface LocalBranch {
  type: 'local'
  /** Without `refs/heads/`. */
  branch: string
  /** The remote of its upstream. */
  remote?: GitRemote
  /** Against its upstream. */
  divergence?: { ahead: number; behind: number }
}

export interface RemoteBranch {
  type: 'remote'
  /** Without the remote's name. */
  branch: string
  remote: GitRemote
}

export type BranchInfo = LocalBranch | RemoteBranch

/** A name that git resolves to an object, so that contents and differences can be read from it. */
export type ObjectRef =
  | { kind: 'branch'; branch: BranchInfo }
  | { kind: 'commit'; sha: string }
  | { kind: 'tag'; name: string }

/** What a file or a change is looked at against: the checked-out commit, the index, or an object. */
export type GitRef = { kind: 'head' } | { kind: 'staged' } | ObjectRef

export const HEAD_MODE = { kind: 'head' } as const satisfies GitRef

/** What `head` changed since it parted from `base`. */
export interface GitRefRange {
  base: ObjectRef
  head: ObjectRef
}

/** The ref as git's commands take it. */
export function toRefString(ref: ObjectRef): string {
  if (ref.kind === 'commit') return ref.sha
  if (ref.kind === 'tag') return ref.name
  const { branch } = ref
  return branch.type === 'remote' ? `${branch.remote.name}/${branch.branch}` : branch.branch
}

export function toRangeString({ base, head }: GitRefRange): string {
  return `${toRefString(base)}...${toRefString(head)}`
}

export function branchRef(branch: BranchInfo): ObjectRef {
  return { kind: 'branch', branch }
}

export function remoteRef(remote: GitRemote | string, branch: string): ObjectRef {
  return branchRef({ type: 'remote', branch, remote: typeof remote === 'string' ? { name: remote, url: '' } : remote })
}

export const DEFAULT_REMOTE_NAME = 'origin'

export type ChangeStatus = 'added' | 'modified' | 'deleted' | 'renamed' | 'conflicted'

export interface FileChange {
  /** Relative to the working copy's top folder, with "/" between names. */
  path: string
  status: ChangeStatus
  /** Lines; 0 when they can't be counted. */
  additions: number
  deletions: number
}
