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
export const STAGED_MODE = { kind: 'staged' } as const satisfies GitRef

/** What `head` changed since it parted from `base`. */
export interface GitRefRange {
  base: ObjectRef
  head: ObjectRef
}

/** Git's own folder, and nothing that is only named like it, such as `.gitignore`. */
export function isInsideGitFolder(path: string): boolean {
  return path === '.git' || path.startsWith('.git/')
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

/** Names the ref in addresses and keys. */
export function gitRefToString(ref: GitRef): string {
  if (ref.kind === 'head') return 'HEAD'
  return ref.kind === 'staged' ? 'STAGED' : toRefString(ref)
}

/** Whether both name the same. A remote is known by its name: some senders leave its address out. */
export function refsEqual(a: GitRef, b: GitRef): boolean {
  if (a.kind !== 'branch' || b.kind !== 'branch') return a.kind === b.kind && gitRefToString(a) === gitRefToString(b)
  const remoteOf = (branch: BranchInfo) => (branch.type === 'remote' ? branch.remote.name : undefined)
  return a.branch.branch === b.branch.branch && remoteOf(a.branch) === remoteOf(b.branch)
}

/** For what was stored as JSON. */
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

/** The remote that the person chose for the project, as far as the repository has it. */
export function selectPreferredRemote(configured: string | undefined, remotes: readonly GitRemote[]): GitRemote {
  const find = (name: string | undefined) => remotes.find(remote => remote.name === name)
  return find(configured?.trim()) ?? find(DEFAULT_REMOTE_NAME) ?? remotes[0] ?? { name: DEFAULT_REMOTE_NAME, url: '' }
}

/** The remote that a ref such as "origin/feature/x" is on. "feature/x" is on none, unless a remote has that name. */
export function remoteNameFromQualifiedRef(ref: string, remotes: readonly GitRemote[]): string | undefined {
  const names = remotes.map(remote => remote.name).filter(name => ref.startsWith(`${name}/`))
  // A remote's name may hold "/" too: the longest that fits is meant.
  return names.toSorted((a, b) => b.length - a.length)[0]
}

/** The ref without the name of its remote. */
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

export interface FileChange {
  /** Relative to the working copy's top folder, with "/" between names. */
  path: string
  /** Of a renamed file. */
  oldPath?: string
  status: ChangeStatus
  /** Lines; 0 when they can't be counted. */
  additions: number
  deletions: number
}

export interface FullGitStatus {
  staged: FileChange[]
  /** With the files that git does not track yet. */
  unstaged: FileChange[]
  /** Null when a commit is checked out and not a branch. */
  currentBranch: string | null
  /** Lines of the staged changes. */
  totalAdded: number
  totalDeleted: number
}

/** A file's text as git has it. */
export interface GitText {
  /** Null when there is no such file, and when the text is too long for an editor. */
  content: string | null
  /** Of a text that is too long, in bytes. */
  totalSize?: number
}

export type GitImageResult =
  | { kind: 'image'; image: { dataUrl: string; mimeType: string; size: number } }
  /** There is no such file there. */
  | { kind: 'missing' }
  | { kind: 'unavailable'; reason: 'ssh' | 'unsupported' | 'too-large' | 'git-error' | 'lfs-pointer' }

export type DiffLine =
  | { type: 'context'; left: string; right: string }
  | { type: 'del'; left: string }
  | { type: 'add'; right: string }

export interface FileDiffResult {
  lines: DiffLine[]
  isBinary: boolean
  /** The whole texts, where there are any and they are not too long to show. */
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
  /** When it was written, as ISO 8601 text. */
  date: string
  isPushed: boolean
  tags: string[]
}

export interface LogPage {
  /** Newest first. */
  commits: CommitEntry[]
  /** How many commits, counted from the newest, the upstream or the base does not have. */
  aheadCount: number
}

export interface LogOptions {
  maxCount?: number
  skip?: number
  /** Of an earlier page, which saves counting again. */
  knownAheadCount?: number
  preferredRemote?: string
  base?: ObjectRef
  head?: ObjectRef
}

export type CommitError =
  | { type: 'empty_message' | 'nothing_to_commit' }
  /** What a hook, or git itself, had against the commit. */
  | { type: 'hook_failed' | 'error'; message: string }

export type SoftResetError = { type: 'initial_commit' | 'already_pushed' } | { type: 'error'; message: string }

export type FetchError =
  | { type: 'no_remote' }
  | { type: 'remote_not_found' | 'auth_failed' | 'network_error' | 'error'; message: string }

export interface PushError {
  type: 'rejected' | 'hook_rejected' | 'no_remote' | 'auth_failed' | 'network_error' | 'error'
  message: string
}

export type PullError =
  | { type: 'conflict'; conflictedFiles: string[]; message: string }
  | { type: 'no_upstream' | 'diverged' | 'auth_failed' | 'network_error' | 'error'; message: string }

export type FetchPrError = { type: 'not_found'; prNumber: number } | { type: 'error'; message: string }

export interface HeadState {
  /** The branch that `HEAD` points to; absent when a commit is checked out. */
  headName?: string
  /** There is no commit yet. */
  isUnborn: boolean
}

export interface RepositoryInfo {
  /** Named even before its first commit; null when a commit is checked out. */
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
  | { type: 'already_exists' | 'invalid_name'; name: string }
  | { type: 'invalid_base'; from: string }
  | { type: 'error'; message: string }

export type RenameBranchError =
  | { type: 'already_exists'; name: string }
  /** The branch has its new name here, but not on the remote. */
  | { type: 'remote_push_failed' | 'error'; message: string }

export type DeleteBranchError =
  | { type: 'unmerged' | 'not_found' | 'is_current'; branch: string }
  | { type: 'error'; message: string }
