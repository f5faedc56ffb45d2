import type { FetchPrError } from '#shared/git.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { isColleaguesRequest } from './colleagues.ts'
import { explain, failureText, includesAny, whenRefused } from './failure.ts'
import { fetchFrom } from './fetch-push-pull.ts'
import { despiteOtherGits } from './other-gits.ts'
import { isOwnFork } from './own-forks.ts'
import {
  addRemoteForRequest,
  keepTagsOfForks,
  markBranch,
  markColleague,
  readBranchSettings,
  readRemoteSettings,
  repositoryId,
  type RemoteSettings,
} from './request-marks.ts'
import type { GitRunner } from './runner.ts'

export interface PullRequestSource {
  prNumber: number
  headRefName: string
  headRepositoryUrl: string
  isFork: boolean
  /** The remote with the project's own repository. */
  remote: string
}

/** A pull request that was fetched for its review. */
export interface FetchedRequest {
  /** The local branch with its commits, and perhaps with those that the person has added. */
  localBranch: string
  commit: string
  /** It comes from a fork that is neither the person's own, nor a colleague's, nor a remote that they have added. */
  isStrangers: boolean
}

/** Fetches the commits of a pull request. No local branch is changed. */
export function fetchPullRequest(
  git: GitRunner,
  authGit: GitRunner,
  source: PullRequestSource,
): Promise<Result<undefined, FetchPrError>> {
  return attempt(source.prNumber, async () => {
    const [forks] = await Promise.all([findForkRemotes(git, source), fetchCommits(authGit, source)])
    await fetchUpstream(authGit, source, forks[0]?.name)
    return undefined
  })
}

/**
 * Fetches the commits of a pull request and puts them on a local branch. Its name is that of the pull request's branch
 * if possible. But anybody can open one from a branch called "main" or "patch-1", so a branch that was not made for
 * this very pull request is not changed, and the number is added to the name.
 */
export function fetchPullRequestHead(
  git: GitRunner,
  authGit: GitRunner,
  source: PullRequestSource,
): Promise<Result<FetchedRequest, FetchPrError>> {
  const { prNumber, headRefName } = source
  return attempt(prNumber, async () => {
    await git(['check-ref-format', `refs/heads/${headRefName}`])
    const [origin] = await Promise.all([findOrigin(git, source), fetchCommits(authGit, source)])
    await fetchUpstream(authGit, source, origin.remote)
    const { stdout: commit } = await git(['rev-parse', '--verify', fetchedRef(prNumber)])
    return {
      localBranch: await placeOnBranch(git, source, origin),
      commit: commit.trim(),
      isStrangers: origin.isStrangers,
    }
  })
}

async function attempt<T>(prNumber: number, work: () => Promise<T>): Promise<Result<T, FetchPrError>> {
  try {
    return ok(await work())
  } catch (error) {
    const isUnknown = includesAny(failureText(error), ['not found', "couldn't find remote ref", 'unknown revision'])
    return isUnknown
      ? err({ type: 'not_found', prNumber, message: `The remote does not know pull request #${prNumber}.` })
      : err({ type: 'error', message: explain(error) })
  }
}

/** The commits of a pull request, as they were when it was last fetched. */
export function fetchedRef(prNumber: number): string {
  return `refs/tolvan/pull/${prNumber}`
}

/**
 * From the project's own repository, where the code host keeps the commits of each pull request. The fork may be
 * deleted, or its branch may have been used for another pull request since.
 */
async function fetchCommits(authGit: GitRunner, { prNumber, remote }: PullRequestSource): Promise<void> {
  await fetchFrom(authGit, remote, `+refs/pull/${prNumber}/head:${fetchedRef(prNumber)}`)
}

/** Lets git know how far the local branch is ahead of a fork's, or behind. */
async function fetchUpstream(authGit: GitRunner, source: PullRequestSource, fork: string | undefined): Promise<void> {
  if (fork === undefined || fork === source.remote) return
  // The author may have deleted the branch.
  await fetchFrom(authGit, fork, `refs/heads/${source.headRefName}`).catch(() => undefined)
}

interface Origin {
  /** The address of the pull request, which serves as its id. */
  request: string
  /** The remote with the branch of the pull request. Absent if that repository was deleted. */
  remote?: string
  isStrangers: boolean
}

/**
 * Whether a colleague has opened the request for which the branch was made. For a branch that counts as a stranger's since
 * the code host was not asked then, or has not answered.
 */
export async function findLateColleague(git: GitRunner, branch: string): Promise<boolean> {
  const { request, remote } = await readBranchSettings(git, branch)
  const fork = (await readRemoteSettings(git)).find(({ name }) => name === remote)
  if (request === '' || !fork?.url || !(await isColleaguesRequest(request, fork.url))) return false
  await markColleague(git, remote, true)
  await markBranch(git, branch, { request, isStrangers: false })
  return true
}

/** Finds the repository from which the pull request was opened. An unknown fork becomes a remote. */
async function findOrigin(git: GitRunner, source: PullRequestSource): Promise<Origin> {
  const { prNumber, headRepositoryUrl: url, isFork, remote } = source
  const remotes = await readRemoteSettings(git)
  const project = repositoryId(remotes.find(({ name }) => name === remote)?.url ?? '')
  const request = `${project}/pull/${prNumber}`
  if (!isFork) return { request, remote, isStrangers: false }
  // The code host names the project's repository instead of a deleted fork.
  if (repositoryId(url) === project) return { request, isStrangers: true }
  const [known] = await findForkRemotes(git, source)
  if (known && !known.isOthers) return { request, remote: known.name, isStrangers: false }
  const fork = known?.name ?? (await addRemoteForRequest(git, url, remotes))
  if (isOwnFork(url)) return { request, remote: fork, isStrangers: false }
  const isColleagues = await isColleaguesRequest(request, url)
  if (isColleagues === undefined) return { request, remote: fork, isStrangers: known?.isStrangers ?? true }
  await markColleague(git, fork, isColleagues)
  return { request, remote: fork, isStrangers: !isColleagues }
}

/** The remotes with the fork of the pull request. Those of the person's own come first. */
async function findForkRemotes(git: GitRunner, source: PullRequestSource): Promise<RemoteSettings[]> {
  if (!source.isFork) return []
  await keepTagsOfForks(git)
  const fork = repositoryId(source.headRepositoryUrl)
  const known = (await readRemoteSettings(git)).filter(({ url }) => url !== undefined && repositoryId(url) === fork)
  return known.toSorted((a, b) => Number(a.isAdded) - Number(b.isAdded))
}

/** Returns the name of the branch. */
async function placeOnBranch(git: GitRunner, source: PullRequestSource, origin: Origin): Promise<string> {
  const { prNumber, headRefName, isFork } = source
  const { request, remote, isStrangers } = origin
  const fetched = fetchedRef(prNumber)
  // The last name is free even if there is a branch "feature" and this one is called "feature/login".
  const names = [headRefName, `${headRefName}-${prNumber}`, `${headRefName.replaceAll('/', '-')}-${prNumber}`]
  for (const branch of new Set(names)) {
    const existing = await readBranch(git, `refs/heads/${branch}`)
    if (existing) {
      const marks = await readBranchSettings(git, branch)
      const upstream = remote && `${remote} refs/heads/${headRefName}`
      const isSame =
        marks.request === request ||
        (marks.request === '' && (await isPersonsOwn(git, existing, { upstream, isFork, fetched })))
      if (!isSame) continue
      // Its author may have joined the project since, or left it.
      if (marks.request === request && marks.isStrangers !== isStrangers) {
        await markBranch(git, branch, { request, isStrangers })
      }
      await update(git, { branch, commit: existing.commit, prNumber })
      return branch
    }
    if (isFork && (await isMisleading(git, branch, source.remote))) continue
    if (!(await create(git, branch, fetched))) continue
    await markBranch(git, branch, { request, isStrangers })
    if (remote) {
      await despiteOtherGits(() => git(['config', `branch.${branch}.remote`, remote]))
      await despiteOtherGits(() => git(['config', `branch.${branch}.merge`, `refs/heads/${headRefName}`]))
    }
    await git(['update-ref', placedRef(prNumber), fetched])
    return branch
  }
  throw new Error(`There are other branches called ${names.map(name => `"${name}"`).join(' and ')}`)
}

/** Whether a stranger's branch of this name could be taken for something else. */
async function isMisleading(git: GitRunner, branch: string, remote: string): Promise<boolean> {
  // Programs of all worktrees beside it would find their packages in its folder.
  if (branch.toLowerCase().split('/').includes('node_modules')) return true
  // For "origin/main", git would return a local branch of that name, and not the remote's.
  const remotes = await readRemoteSettings(git)
  if (remotes.some(({ name }) => `${branch}/`.startsWith(`${name}/`))) return true
  // Who checks out the project's own branch or tag later would get the fork's branch.
  const own = [`refs/remotes/${remote}/${branch}`, `refs/tags/${branch}`]
  return (await Promise.all(own.map(ref => readBranch(git, ref)))).some(Boolean)
}

/** Returns false if there is another branch that prevents this name, such as "feature/login" for "feature". */
async function create(git: GitRunner, branch: string, start: string): Promise<boolean> {
  try {
    await git(['branch', '--no-track', '--', branch, start])
    return true
  } catch (error) {
    // Git accepts no local branch "HEAD", while a remote can have one.
    if (includesAny(failureText(error), ['exists; cannot create', 'already exists', 'not a valid branch name']))
      return false
    throw error
  }
}

/** The commit that was last put on the branch. If the branch has another one by now, somebody works on it. */
const placedRef = (prNumber: number) => `refs/tolvan/review/${prNumber}`

/** Moves a branch without work of its own to the latest commit of its pull request. */
async function update(git: GitRunner, review: { branch: string; commit: string; prNumber: number }): Promise<void> {
  const { branch, commit, prNumber } = review
  const fetched = fetchedRef(prNumber)
  if (!(await isAncestor(git, fetched, commit))) {
    const isUntouched = commit === (await readBranch(git, placedRef(prNumber)))?.commit
    if (!isUntouched && !(await isAncestor(git, commit, fetched))) return
    try {
      await git(['branch', '--no-track', '-f', '--', branch, fetched])
    } catch {
      // Git refuses while the branch is checked out somewhere. The person can pull there.
      return
    }
  }
  await git(['update-ref', placedRef(prNumber), fetched])
}

interface Branch {
  commit: string
  /** Its remote and the full name there, separated by a space. */
  upstream: string
}

/** Whether the person has this branch of the pull request already, because they have opened it or checked it out. */
async function isPersonsOwn(
  git: GitRunner,
  { commit, upstream }: Branch,
  request: { upstream?: string; isFork: boolean; fetched: string },
): Promise<boolean> {
  const hasAll = await isAncestor(git, request.fetched, commit)
  if (upstream !== request.upstream) return hasAll && !request.isFork
  return hasAll || isAncestor(git, commit, request.fetched)
}

async function readBranch(git: GitRunner, ref: string): Promise<Branch | undefined> {
  const format = '%(refname) %(objectname) %(upstream:remotename) %(upstream:remoteref)'
  const { stdout } = await git(['for-each-ref', `--format=${format}`, ref])
  // Git also lists the branches below one: "feature/login" for "feature".
  const line = stdout.split('\n').find(item => item.startsWith(`${ref} `))
  const [, commit, ...upstream] = line?.split(' ') ?? []
  return commit === undefined ? undefined : { commit, upstream: upstream.join(' ') }
}

function isAncestor(git: GitRunner, old: string, later: string): Promise<boolean> {
  return git(['merge-base', '--is-ancestor', old, later]).then(() => true, whenRefused(false))
}
