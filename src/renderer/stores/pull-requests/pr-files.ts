import { gitRefChangedChannel, gitWorkspaceChangedChannel, type GitRefChange } from '#shared/events.ts'
import { commitRef, refsEqual, remoteRef, type FileChange, type ObjectRef } from '#shared/git.ts'
import { parseGitHubRepository } from '#shared/github-repository.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { Resource } from '../../core/resource/index.ts'
import { events, failureText, rpc } from '../../core/rpc/index.ts'
import { onHostConnected } from '../../core/ssh-connections/index.ts'
import type { RepositoryStore } from '../repository/index.ts'

const POLL_INTERVAL_MS = 60_000
/** A fetch updates many branches at once. */
const DEBOUNCE_MS = 500

/** The files that a pull request changes, as computed by git in the workspace. */
export function createPrFiles(
  pr: PullRequest,
  projectId: string,
  workspaceId: string,
  repository: RepositoryStore,
  fetchHead: () => Promise<void>,
): Resource<FileChange[]> {
  /**
   * Returns the changes since the merge base. Returns an error message when the base branch is outdated here or the
   * head is missing.
   */
  const compare = async (): Promise<FileChange[] | string> => {
    const remote = await repository.findConfiguredRemote()
    const range = { base: remoteRef(remote, pr.baseRefName), head: commitRef(pr.headRefOid) }
    const result = await rpc.git.getChangedFiles(projectId, workspaceId, range)
    if (!result.success) return failureText(result.error)
    const { changes } = result.data
    const isLikely = !pr.changedFiles || (changes.length > 0 && changes.length <= 2 * pr.changedFiles)
    return isLikely ? changes : `Git finds ${changes.length} changed files, and the code host ${pr.changedFiles}`
  }

  const read = async () => {
    const known = await compare()
    if (typeof known !== 'string') return known
    await fetchHead()
    const fetched = await compare()
    if (typeof fetched === 'string') throw new Error(fetched)
    return fetched
  }

  const isAbout = ({ kind, changedRefs, ...change }: GitRefChange) => {
    if (change.projectId !== projectId || kind !== 'remote-refs') return false
    const refs = refsOf(pr, repository.configuredRemote.name)
    return !changedRefs || changedRefs.some(changed => refs.some(ref => refsEqual(ref, changed)))
  }
  const onChange = (changed: () => void) => {
    const stops = [
      events.on(gitWorkspaceChangedChannel, change => {
        if (change.workspaceId === workspaceId && change.kind === 'head') changed()
      }),
      events.on(gitRefChangedChannel, change => {
        if (isAbout(change)) changed()
      }),
      onHostConnected(changed),
    ]
    return () => stops.forEach(stop => stop())
  }

  return new Resource(read, [
    { kind: 'poll', intervalMs: POLL_INTERVAL_MS, demandGated: true, pauseWhenHidden: true },
    { kind: 'event', subscribe: onChange, onEvent: 'reload', debounceMs: DEBOUNCE_MS },
  ])
}

/** Returns the remote branches that affect the changes of the pull request. */
function refsOf(pr: PullRequest, remote: string): ObjectRef[] {
  // The remote of a fork is named after its owner.
  const fork = pr.isCrossRepository ? parseGitHubRepository(pr.headRepositoryUrl)?.owner : undefined
  const ofProject = [remoteRef(remote, pr.baseRefName), remoteRef(remote, pr.headRefName)]
  return fork === undefined ? ofProject : [...ofProject, remoteRef(fork, pr.headRefName)]
}
