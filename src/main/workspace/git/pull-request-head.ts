import type { FetchPrError } from '#shared/git.ts'
import { parseGitHubRepository } from '#shared/github-repository.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { failureText, includesAny } from './failure.ts'
import { fetchFrom } from './fetch-push-pull.ts'
import { despiteOtherGits } from './other-gits.ts'
import { readSetting, type GitRunner } from './runner.ts'

export interface PullRequestSource {
  prNumber: number
  headRefName: string
  headRepositoryUrl: string
  isFork: boolean
  /** The remote with the project's own repository. */
  remote: string
}

export interface PullRequestHead extends PullRequestSource {
  /** The local branch on which to review it. */
  localBranch: string
}

/** Fetches the commits of a pull request. No branch is changed. */
export function fetchPullRequest(
  git: GitRunner,
  authGit: GitRunner,
  source: PullRequestSource,
): Promise<Result<undefined, FetchPrError>> {
  return attempt(source.prNumber, async () => {
    await fetchSource(git, authGit, source)
  })
}

/**
 * Fetches the commits of a pull request and puts them on a local branch. Anybody can open a pull request from a branch
 * called "main", so a local branch with other commits is not changed.
 */
export function fetchPullRequestHead(
  git: GitRunner,
  authGit: GitRunner,
  head: PullRequestHead,
): Promise<Result<undefined, FetchPrError>> {
  return attempt(head.prNumber, async () => {
    await git(['check-ref-format', '--branch', head.localBranch])
    const remote = await fetchSource(git, authGit, head)
    await placeOnBranch(git, { ...head, remote })
  })
}

async function attempt(prNumber: number, work: () => Promise<void>): Promise<Result<undefined, FetchPrError>> {
  try {
    await work()
    return ok()
  } catch (error) {
    const message = failureText(error)
    const isUnknown = includesAny(message, ['not found', "couldn't find remote ref", 'unknown revision'])
    return err(isUnknown ? { type: 'not_found', prNumber } : { type: 'error', message })
  }
}

const fetchedRef = (prNumber: number) => `refs/tolvan/pull/${prNumber}`

/** Returns the name of the remote that has the pull request's branch. */
async function fetchSource(git: GitRunner, authGit: GitRunner, source: PullRequestSource): Promise<string> {
  const { prNumber, headRefName, headRepositoryUrl, isFork } = source
  await git(['check-ref-format', '--branch', headRefName])
  const remote = isFork ? await prepareForkRemote(git, headRepositoryUrl) : source.remote
  const ref = isFork ? `refs/heads/${headRefName}` : `refs/pull/${prNumber}/head`
  await fetchFrom(authGit, remote, `+${ref}:${fetchedRef(prNumber)}`)
  return remote
}

async function placeOnBranch(git: GitRunner, head: PullRequestHead): Promise<void> {
  const { prNumber, remote, headRefName, localBranch } = head
  const fetched = fetchedRef(prNumber)
  // The commit that was last put on the branch. If the branch has another one by now, somebody works on it.
  const placed = `refs/tolvan/review/${prNumber}`
  const merge = `refs/heads/${headRefName}`
  const existing = await readBranch(git, `refs/heads/${localBranch}`)
  if (!existing) {
    await git(['branch', '--no-track', '--', localBranch, fetched])
    await despiteOtherGits(() => git(['config', `branch.${localBranch}.remote`, remote]))
    await despiteOtherGits(() => git(['config', `branch.${localBranch}.merge`, merge]))
  } else if (existing.commit !== (await readBranch(git, fetched))?.commit) {
    if (existing.upstream !== `${remote} ${merge}`) {
      throw new Error(`The branch "${localBranch}" holds other work than pull request #${prNumber}`)
    }
    if (existing.commit !== (await readBranch(git, placed))?.commit) return
    try {
      await git(['branch', '--no-track', '-f', '--', localBranch, fetched])
    } catch {
      // Git refuses while the branch is checked out somewhere. The person can pull there.
      return
    }
  }
  await git(['update-ref', placed, fetched])
}

async function readBranch(git: GitRunner, ref: string): Promise<{ commit: string; upstream: string } | undefined> {
  const format = '%(objectname) %(upstream:remotename) %(upstream:remoteref)'
  const { stdout } = await git(['for-each-ref', `--format=${format}`, ref])
  const [, commit, upstream = ''] = /^(\w+) (.*)$/m.exec(stdout) ?? []
  return commit === undefined ? undefined : { commit, upstream }
}

/** Names the fork's remote after its owner, ignoring the letter case, and returns that name. */
async function prepareForkRemote(git: GitRunner, url: string): Promise<string> {
  const ownerOf = (address: string) => parseGitHubRepository(address)?.owner.toLowerCase() ?? 'fork'
  const owner = ownerOf(url)
  const { stdout: remotes } = await git(['remote'])
  const name = remotes.split('\n').find(remote => remote.toLowerCase() === owner)
  if (name === undefined) {
    await despiteOtherGits(() => git(['remote', 'add', '--', owner, url]))
    return owner
  }
  const known = await readSetting(git, `remote.${name}.url`)
  // The person's own remote "upstream" must not be changed to the fork of a user who is called "upstream".
  if (ownerOf(known) !== owner) throw new Error(`The remote "${name}" is another repository than ${url}`)
  if (known !== url) await despiteOtherGits(() => git(['remote', 'set-url', '--', name, url]))
  return name
}
