import type { FetchPrError } from '#shared/git.ts'
import { parseGitHubRepository } from '#shared/github-repository.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { failureText, includesAny } from './failure.ts'
import { fetchFrom } from './fetch-push-pull.ts'
import { despiteOtherGits } from './other-gits.ts'
import type { GitRunner } from './runner.ts'

export interface PullRequestHead {
  prNumber: number
  headRefName: string
  headRepositoryUrl: string
  /** The branch to review it on. */
  localBranch: string
  isFork: boolean
  /** Where the project itself is kept. */
  remote: string
}

/**
 * Fetches what a pull request proposes, and puts it on a local branch. Anybody can open a pull request from a branch
 * called "main": a local branch that holds something else is left alone.
 */
export async function fetchPullRequestHead(
  git: GitRunner,
  authGit: GitRunner,
  request: PullRequestHead,
): Promise<Result<undefined, FetchPrError>> {
  const { prNumber, headRefName, localBranch, isFork } = request
  try {
    for (const name of new Set([headRefName, localBranch])) await git(['check-ref-format', '--branch', name])
    const remote = isFork ? await prepareForkRemote(git, request.headRepositoryUrl) : request.remote
    const source = isFork ? `refs/heads/${headRefName}` : `refs/pull/${prNumber}/head`
    const fetched = `refs/tolvan/pull/${prNumber}`
    const before = await readBranch(git, fetched)
    await fetchFrom(authGit, remote, `+${source}:${fetched}`)
    await placeOnBranch(git, { ...request, fetched, before: before?.commit, remote })
    return ok()
  } catch (error) {
    const message = failureText(error)
    const isUnknown = includesAny(message, ['not found', "couldn't find remote ref", 'unknown revision'])
    return err(isUnknown ? { type: 'not_found', prNumber } : { type: 'error', message })
  }
}

async function placeOnBranch(
  git: GitRunner,
  head: PullRequestHead & { fetched: string; before: string | undefined },
): Promise<void> {
  const { fetched, before, remote, headRefName, localBranch } = head
  const merge = `refs/heads/${headRefName}`
  const existing = await readBranch(git, `refs/heads/${localBranch}`)
  if (!existing) {
    await git(['branch', '--no-track', '--', localBranch, fetched])
    await despiteOtherGits(() => git(['config', `branch.${localBranch}.remote`, remote]))
    await despiteOtherGits(() => git(['config', `branch.${localBranch}.merge`, merge]))
    return
  }
  if (existing.commit === (await readBranch(git, fetched))?.commit) return
  if (existing.upstream !== `${remote} ${merge}`) {
    throw new Error(`The branch "${localBranch}" holds other work than pull request #${head.prNumber}`)
  }
  // Nobody has worked on it. Git refuses while it is checked out somewhere; then the person pulls there.
  if (existing.commit === before) {
    await git(['branch', '--no-track', '-f', '--', localBranch, fetched]).catch(() => undefined)
  }
}

async function readBranch(git: GitRunner, ref: string): Promise<{ commit: string; upstream: string } | undefined> {
  const format = '%(objectname) %(upstream:remotename) %(upstream:remoteref)'
  const { stdout } = await git(['for-each-ref', `--format=${format}`, ref])
  const [, commit, upstream = ''] = /^(\w+) (.*)$/m.exec(stdout) ?? []
  return commit === undefined ? undefined : { commit, upstream }
}

/** Names the fork's remote after its owner, whose letters' case does not matter, and gives that name. */
async function prepareForkRemote(git: GitRunner, url: string): Promise<string> {
  const ownerOf = (address: string) => parseGitHubRepository(address)?.owner.toLowerCase() ?? 'fork'
  const owner = ownerOf(url)
  const { stdout: remotes } = await git(['remote'])
  const name = remotes.split('\n').find(remote => remote.toLowerCase() === owner)
  if (name === undefined) {
    await despiteOtherGits(() => git(['remote', 'add', '--', owner, url]))
    return owner
  }
  const known = (await git(['config', '--get', `remote.${name}.url`]).catch(() => ({ stdout: '' }))).stdout.trim()
  // The person's own "upstream" must not turn into the fork of somebody who calls himself so.
  if (ownerOf(known) !== owner) throw new Error(`The remote "${name}" is another repository than ${url}`)
  if (known !== url) await despiteOtherGits(() => git(['remote', 'set-url', '--', name, url]))
  return name
}
