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
