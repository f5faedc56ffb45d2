import type { Failure } from './result.ts'

export interface GitRemote {
  name: string
  /** Empty when the address is unknown. */
  url: string
}

export interface LocalBranch {
  type: 'local'
  /** Without `refs/heads/`. */
  branch: string
  /** The remote of the upstream branch. */
  remote?: GitRemote
  /** It was made for a pull request. Its upstream is that one's branch, which can have another name. */
  isOfRequest?: true
  /** Compared with the upstream branch. */
  divergence?: { ahead: number; behind: number }
}

export interface RemoteBranch {
  type: 'remote'
  /** Without the remote's name. */
  branch: string
  remote: GitRemote
}

export type BranchInfo = LocalBranch | RemoteBranch

/** A name that git can resolve to an object, so that files and differences can be read from it. */
export type ObjectRef =
  | { kind: 'branch'; branch: BranchInfo }
  | { kind: 'commit'; sha: string }
  | { kind: 'tag'; name: string }

/** What a file or a change is compared with: the checked-out commit, the index, or another object. */
export type GitRef = { kind: 'head' } | { kind: 'staged' } | ObjectRef

export const HEAD_MODE = { kind: 'head' } as const satisfies GitRef
export const STAGED_MODE = { kind: 'staged' } as const satisfies GitRef

/** The changes of `head` since it branched off from `base`. */
export interface GitRefRange {
  base: ObjectRef
  head: ObjectRef
}

/** Matches git's own folder, but not similar names such as `.gitignore`. */
export function isInsideGitFolder(path: string): boolean {
  return path === '.git' || path.startsWith('.git/')
}

/** Returns the ref as git's commands expect it. */
export function toRefString(ref: ObjectRef): string {
  if (ref.kind === 'commit') return ref.sha
  if (ref.kind === 'tag') return ref.name
  const { branch } = ref
  return branch.type === 'remote' ? `${branch.remote.name}/${branch.branch}` : branch.branch
}

export function toRangeString({ base, head }: GitRefRange): string {
  return `${toRefString(base)}...${toRefString(head)}`
}

/** Returns a text that identifies the ref in addresses and keys. */
export function gitRefToString(ref: GitRef): string {
  if (ref.kind === 'head') return 'HEAD'
  return ref.kind === 'staged' ? 'STAGED' : toRefString(ref)
}

/** Whether both refs are the same. Remotes are compared by name, because some senders leave out the address. */
export function refsEqual(a: GitRef, b: GitRef): boolean {
  if (a.kind !== 'branch' || b.kind !== 'branch') return a.kind === b.kind && gitRefToString(a) === gitRefToString(b)
  const remoteOf = (branch: BranchInfo) => (branch.type === 'remote' ? branch.remote.name : undefined)
  return a.branch.branch === b.branch.branch && remoteOf(a.branch) === remoteOf(b.branch)
}

/** Checks a value that was stored as JSON. */
export function isValidGitObjectRef(value: unknown): value is ObjectRef {
  const kind = typeof value === 'object' && value !== null && 'kind' in value && value.kind
  return kind === 'branch' || kind === 'commit' || kind === 'tag'
}

export function commitRef(sha: string): ObjectRef {
  return { kind: 'commit', sha }
}

export function branchRef(branch: BranchInfo): ObjectRef {
  return { kind: 'branch', branch }
}

export function remoteRef(remote: GitRemote | string, branch: string): ObjectRef {
  return branchRef({ type: 'remote', branch, remote: typeof remote === 'string' ? { name: remote, url: '' } : remote })
}

export const DEFAULT_REMOTE_NAME = 'origin'

/** Returns the remote chosen for the project, or the best alternative when the repository does not have it. */
export function selectPreferredRemote(configured: string | undefined, remotes: readonly GitRemote[]): GitRemote {
  const find = (name: string | undefined) => remotes.find(remote => remote.name === name)
  return find(configured?.trim()) ?? find(DEFAULT_REMOTE_NAME) ?? remotes[0] ?? { name: DEFAULT_REMOTE_NAME, url: '' }
}

/**
 * Returns "origin" for a ref such as "origin/feature/x". For "feature/x" it returns undefined, unless a remote is
 * called "feature".
 */
export function remoteNameFromQualifiedRef(ref: string, remotes: readonly GitRemote[]): string | undefined {
  const names = remotes.map(remote => remote.name).filter(name => ref.startsWith(`${name}/`))
  // A remote's name may contain "/" too, so the longest match wins.
  return names.toSorted((a, b) => b.length - a.length)[0]
}

/** Removes the remote's name from a ref. */
export function bareRefName(ref: string, remotes: readonly GitRemote[]): string {
  const remote = remoteNameFromQualifiedRef(ref, remotes)
  return remote === undefined ? ref : ref.slice(remote.length + 1)
}

export function findLocalBranch(branches: readonly BranchInfo[], branchName: string): LocalBranch | undefined {
  return branches.find((item): item is LocalBranch => item.type === 'local' && item.branch === branchName)
}

export function findRemoteBranch(
  branches: readonly BranchInfo[],
  branchName: string,
  remoteName: string,
): RemoteBranch | undefined {
  return branches.find(
    (item): item is RemoteBranch =>
      item.type === 'remote' && item.branch === branchName && item.remote.name === remoteName,
  )
}

export type ChangeStatus = 'added' | 'modified' | 'deleted' | 'renamed' | 'conflicted'

/** What a change is about, if not only the lines of a file. */
export type ChangeKind = 'submodule' | 'link' | 'executable' | 'not-executable'

export interface FileChange {
  /** Relative to the top folder of the working copy, with "/" as separator. A folder's path ends with "/". */
  path: string
  /** Set for a renamed file. */
  oldPath?: string
  status: ChangeStatus
  /** Number of lines, or 0 when they can't be counted. */
  additions: number
  deletions: number
  kind?: ChangeKind
  /** Set for a folder that stands for all changes in it, because there are too many to list each. */
  fileCount?: number
}

export interface DetachedHead {
  /** The short id of the commit. */
  commit: string
  /** The branch whose rebase is not finished. */
  rebasing?: string
}

export interface FullGitStatus {
  staged: FileChange[]
  /** Includes untracked files. */
  unstaged: FileChange[]
  /** Null when HEAD is detached. */
  currentBranch: string | null
  /** The id of the checked-out commit. Missing before the first one. */
  headCommit?: string
  /** What is checked out without a branch. Missing before the first commit. */
  detachedHead?: DetachedHead
  /** A merge was begun and is not committed yet. */
  isMerging?: boolean
  /** Repositories in the folder that don't belong to this one, such as a clone. They are never staged. */
  ownRepositories: string[]
  /** Lines in the staged changes. */
  totalAdded: number
  totalDeleted: number
}

/** A file's content in git. */
export interface GitText {
  /** Null when the file does not exist, or when it is too long for an editor. */
  content: string | null
  /** Size in bytes, set when the file is too long. */
  totalSize?: number
}

export type GitImageResult =
  | { kind: 'image'; image: { dataUrl: string; mimeType: string; size: number } }
  /** The file does not exist in that version. */
  | { kind: 'missing' }
  | { kind: 'unavailable'; reason: 'ssh' | 'unsupported' | 'too-large' | 'git-error' | 'lfs-pointer' }

export type DiffLine =
  | { type: 'context'; left: string; right: string }
  | { type: 'del'; left: string }
  | { type: 'add'; right: string }

export interface FileDiffResult {
  lines: DiffLine[]
  isBinary: boolean
  /** The complete texts, if they exist and are not too long to show. */
  originalContent?: string
  modifiedContent?: string
}

export interface CommitEntry {
  hash: string
  /** The message's first line. */
  subject: string
  /** The rest of the message. */
  body: string
  author: string
  /** The author date as ISO 8601 text. */
  date: string
  isPushed: boolean
  tags: string[]
}

export interface LogPage {
  /** Newest first. */
  commits: CommitEntry[]
  /** How many of the newest commits are missing from the upstream or the base. */
  aheadCount: number
}

export interface LogOptions {
  maxCount?: number
  skip?: number
  /** `aheadCount` of an earlier page, which avoids counting again. */
  knownAheadCount?: number
  preferredRemote?: string
  base?: ObjectRef
  head?: ObjectRef
}

export type CommitError = Failure<
  | 'empty_message'
  | 'nothing_to_commit'
  | 'cancelled'
  | 'no_identity'
  | 'not_signed'
  /** Git commits nothing while a file is in conflict. */
  | 'conflict'
  /** A hook, or git itself, refused the commit. */
  | 'hook_failed'
  | 'error'
>

export type SoftResetError = Failure<'initial_commit' | 'already_pushed' | 'error'>

export type FetchError = Failure<'no_remote' | 'remote_not_found' | 'auth_failed' | 'network_error' | 'error'>

export type PushError = Failure<
  'rejected' | 'hook_rejected' | 'no_remote' | 'auth_failed' | 'network_error' | 'cancelled' | 'error'
>

export type PullError =
  | (Failure<'conflict'> & { conflictedFiles: string[] })
  | Failure<'no_upstream' | 'diverged' | 'auth_failed' | 'network_error' | 'error'>

export type FetchPrError = (Failure<'not_found'> & { prNumber: number }) | Failure<'error'>

export interface HeadState {
  /** The branch that `HEAD` points to. Missing when HEAD is detached. */
  headName?: string
  /** There are no commits yet. */
  isUnborn: boolean
}

export interface RepositoryInfo {
  /** Set even before the first commit. Null when HEAD is detached. */
  currentBranch: string | null
  isUnborn: boolean
}

export interface BranchesPayload extends RepositoryInfo {
  branches: BranchInfo[]
  gitDefaultBranch: string
  remotes: GitRemote[]
}

export interface LocalBranchesPayload extends RepositoryInfo {
  localBranches: LocalBranch[]
}

export interface RemoteBranchesPayload {
  remoteBranches: RemoteBranch[]
  remotes: GitRemote[]
  gitDefaultBranch: string
}

export interface RemoteState {
  hasRemote: boolean
  /** The address of the project's preferred remote. */
  selectedRemoteUrl: string | null
}

export type CreateBranchError =
  | (Failure<'already_exists' | 'invalid_name'> & { name: string })
  | (Failure<'invalid_base'> & { from: string })
  | Failure<'error'>

export type RenameBranchError =
  | (Failure<'already_exists'> & { name: string })
  /** With "remote_push_failed", the branch was renamed locally, but not on the remote. */
  | Failure<'remote_push_failed' | 'error'>

export type DeleteBranchError =
  | (Failure<'unmerged' | 'not_found' | 'is_current'> & { branch: string })
  | Failure<'error'>
