import type { PrSyncProgress } from '#shared/events.ts'
import type { RepositoryRef } from '#shared/github-repository.ts'

import { transaction } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import type { GitHubClient } from '../github/index.ts'
import {
  ask,
  GET_PR_BY_NUMBER_QUERY,
  INCREMENTAL_SYNC_PRS_QUERY,
  present,
  type PullRequestAnswer,
  type PullRequestNode,
  type PullRequestsAnswer,
  SYNC_PRS_QUERY,
} from './queries.ts'
import { archiveOldPullRequests, findOpenNumbers, forgetCursors, storePullRequests, syncCursors } from './store.ts'

/**
 * The most pull requests that one sync reads. A repository with more changes since its last sync gets a full sync,
 * which takes no longer.
 */
const PR_SYNC_MAX_COUNT = 300
const START_OF_TIME = '1970-01-01T00:00:00.000Z'

export interface SyncRun {
  repositoryUrl: string
  repository: RepositoryRef
  client: GitHubClient
  /** Once it is aborted, the run stores nothing more. */
  signal: AbortSignal
  report: (progress: Pick<PrSyncProgress, 'status' | 'synced' | 'total'>) => void
}

/** Reads the newest pull requests, or continues an interrupted full sync. Returns how many were read. */
export async function runFullSync(run: SyncRun): Promise<number> {
  const { repositoryUrl, report } = run
  const key = `fullsync:${repositoryUrl}` as const
  const earlier = syncCursors.get(key)
  let { lastUpdatedAt, pageCursor }: { lastUpdatedAt?: string; pageCursor?: string } = earlier?.done
    ? {}
    : (earlier ?? {})
  let synced = 0
  for (let done = false; !done;) {
    const page = await readPage(run, SYNC_PRS_QUERY, pageCursor)
    if (!page) break
    const { pageInfo, totalCount = 0 } = page
    const nodes = present(page.nodes)
    synced += page.nodes?.length ?? 0
    // In an empty repository, every pull request that is opened later counts as new at the next sync.
    lastUpdatedAt ??= nodes[0]?.updatedAt ?? START_OF_TIME
    done = !pageInfo.hasNextPage || synced >= PR_SYNC_MAX_COUNT
    const unreached = done && pageInfo.hasNextPage ? await readUnreached(run, nodes) : []
    pageCursor = done ? undefined : (pageInfo.endCursor ?? undefined)
    const cursor = { lastUpdatedAt, pageCursor, done }
    store(run, [...nodes, ...unreached], () => syncCursors.setOrThrow(key, cursor))
    report({ status: 'running', synced, total: Math.min(totalCount, PR_SYNC_MAX_COUNT) })
  }
  archiveOldPullRequests(repositoryUrl)
  return synced
}

/** Reads what changed since the last sync, or continues an interrupted one. Returns the number of changes. */
export async function runIncrementalSync(run: SyncRun): Promise<number> {
  const { repositoryUrl, report } = run
  const key = `incrementalsync:${repositoryUrl}` as const
  const earlier = syncCursors.get(key)
  const boundary = (earlier ?? syncCursors.get(`fullsync:${repositoryUrl}`))?.lastUpdatedAt ?? START_OF_TIME
  let pageCursor = earlier?.done ? undefined : earlier?.pageCursor
  let newest: string | undefined
  let synced = 0
  for (let done = false; !done;) {
    const page = await readPage(run, INCREMENTAL_SYNC_PRS_QUERY, pageCursor)
    if (!page) break
    const { pageInfo } = page
    const nodes = present(page.nodes)
    const firstKnown = nodes.findIndex(({ updatedAt }) => updatedAt < boundary)
    const changed = firstKnown === -1 ? nodes : nodes.slice(0, firstKnown)
    synced += changed.length
    newest ??= changed[0]?.updatedAt
    if (synced >= PR_SYNC_MAX_COUNT) {
      log.info('PrSyncEngine: incremental overflow — resetting to full sync', { repositoryUrl, synced })
      store(run, changed, () => forgetCursors(repositoryUrl))
      break
    }
    done = firstKnown !== -1 || !pageInfo.hasNextPage
    pageCursor = done ? undefined : (pageInfo.endCursor ?? undefined)
    const cursor = { lastUpdatedAt: done ? (newest ?? boundary) : boundary, pageCursor, done }
    store(run, changed, () => syncCursors.setOrThrow(key, cursor))
    report({ status: 'running', synced })
  }
  return synced
}

/** Stores the pull requests and the progress of the sync in one transaction. */
function store({ repositoryUrl, signal }: SyncRun, nodes: readonly PullRequestNode[], moveCursor: () => void): void {
  signal.throwIfAborted()
  transaction(() => {
    storePullRequests(repositoryUrl, nodes)
    moveCursor()
  })
}

async function readPage({ client, repository, repositoryUrl, signal }: SyncRun, query: string, cursor?: string) {
  const { owner, repo } = repository
  const variables = { owner, repo, cursor: cursor ?? null }
  const { data } = await ask<PullRequestsAnswer>(client, query, variables, signal)
  if (!data.repository) log.warn('PrSyncEngine: GitHub returned no repository data', { repositoryUrl })
  return data.repository?.pullRequests
}

/**
 * A pull request that was merged while hundreds of others changed is no longer among the newest, and would stay open
 * here for good. So the ones that are stored as open are read one by one.
 */
async function readUnreached(run: SyncRun, lastPage: PullRequestNode[]): Promise<PullRequestNode[]> {
  const oldest = lastPage.at(-1)?.updatedAt ?? START_OF_TIME
  const reached = new Set(lastPage.map(({ number }) => number))
  const numbers = findOpenNumbers(run.repositoryUrl, oldest).filter(number => !reached.has(number))
  const found: PullRequestNode[] = []
  for (const number of numbers) {
    const node = await readPullRequestNode(run, number, run.signal)
    if (node) found.push(node)
  }
  return found
}

/** Returns undefined when there is no such pull request. */
export async function readPullRequestNode(
  { client, repository: { owner, repo } }: Pick<SyncRun, 'client' | 'repository'>,
  number: number,
  signal?: AbortSignal,
): Promise<PullRequestNode | undefined> {
  const { data } = await ask<PullRequestAnswer>(client, GET_PR_BY_NUMBER_QUERY, { owner, repo, number }, signal)
  return data.repository?.pullRequest ?? undefined
}
