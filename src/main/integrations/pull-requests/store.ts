import { parseGitHubRepository } from '#shared/github-repository.ts'

import { all, db, type NewRow, run, transaction } from '../../core/db/index.ts'
import { KV } from '../../core/kv/index.ts'
import { type ActorNode, present, type PullRequestNode } from './queries.ts'

interface FullSyncCursor {
  /** The time of the newest pull request that the sync has read. GitHub's times are compared as texts. */
  lastUpdatedAt: string
  /** The page at which an interrupted sync continues. */
  pageCursor?: string
  done: boolean
}

interface IncrementalSyncCursor {
  /**
   * While the sync is not done, the time back to which it reads. After that, the time of the newest pull request it has
   * read.
   */
  lastUpdatedAt: string
  pageCursor?: string
  done: boolean
}

/** How far each repository has been read. Without a `fullsync` entry it has never been read. */
export const syncCursors = new KV<
  Record<`fullsync:${string}`, FullSyncCursor> & Record<`incrementalsync:${string}`, IncrementalSyncCursor>
>('pr', { isImported: true })

export function forgetCursors(repositoryUrl: string): void {
  syncCursors.del(`fullsync:${repositoryUrl}`)
  syncCursors.del(`incrementalsync:${repositoryUrl}`)
}

/** Stores GitHub's data about pull requests, under the repository address that was used for the request. */
export function storePullRequests(repositoryUrl: string, nodes: readonly PullRequestNode[]): void {
  const urls = nodes.map(({ url }) => url)
  const columns = ['url', 'status', 'pull_request_updated_at as time'] as const
  transaction(() => {
    const stored = all(db.selectFrom('pull_requests').select(columns).where('url', 'in', urls))
    const known = new Map(stored.map(request => [request.url, request]))
    const added = nodes.filter(({ url }) => !known.has(url))
    if (added.length > 0) forgetEarlierAddresses(repositoryUrl, added)
    for (const node of nodes) {
      const { time = '', status } = known.get(node.url) ?? {}
      // An answer that is older than the stored data comes from a request that was overtaken by another. A merge that was
      // made here is stored without its time.
      const isUnmerged = status === 'merged' && node.state !== 'MERGED'
      if (isUnmerged ? node.updatedAt > time : node.updatedAt >= time) storePullRequest(repositoryUrl, node)
    }
  })
}

/** Deletes copies under an old address: renaming a repository changes the addresses of all its pull requests. */
function forgetEarlierAddresses(repositoryUrl: string, nodes: readonly PullRequestNode[]): void {
  const identifiers = nodes.map(({ number }) => `#${number}`)
  const sameNumbers = db.deleteFrom('pull_requests').where('identifier', 'in', identifiers)
  run(sameNumbers.where('repository_url', '=', repositoryUrl))
}

function storePullRequest(repositoryUrl: string, node: PullRequestNode): void {
  const { url } = node
  if (node.author) storeUser(node.author)
  const row = toRow(repositoryUrl, node)
  run(
    db
      .insertInto('pull_requests')
      .values(row)
      .onConflict(conflict => conflict.column('url').doUpdateSet(row)),
  )

  run(db.deleteFrom('pull_request_labels').where('pull_request_id', '=', url))
  for (const { name, color } of present(node.labels?.nodes)) {
    run(db.insertInto('pull_request_labels').values({ pull_request_id: url, name, color }))
  }
  run(db.deleteFrom('pull_request_assignees').where('pull_request_url', '=', url))
  for (const assignee of present(node.assignees.nodes)) {
    storeUser(assignee)
    run(db.insertInto('pull_request_assignees').values({ pull_request_url: url, user_id: actorUserId(assignee) }))
  }
}

function toRow(repositoryUrl: string, node: PullRequestNode) {
  const addressOf = (repository: { url: string } | null) =>
    parseGitHubRepository(repository?.url ?? '')?.repositoryUrl ?? repositoryUrl
  const headUrl = addressOf(node.headRepository)
  return {
    url: node.url,
    provider: 'github',
    repository_url: repositoryUrl,
    base_ref_name: node.baseRefName,
    base_ref_oid: node.baseRefOid,
    // The repository may have been renamed, which does not make it a fork.
    head_repository_url: headUrl === addressOf(node.baseRepository) ? repositoryUrl : headUrl,
    head_ref_name: node.headRefName,
    head_ref_oid: node.headRefOid,
    is_cross_repository: node.isCrossRepository,
    identifier: `#${node.number}`,
    title: node.title,
    description: node.body,
    status: STATUS[node.state] ?? 'open',
    is_draft: node.isDraft,
    author_user_id: node.author && actorUserId(node.author),
    additions: node.additions,
    deletions: node.deletions,
    changed_files: node.changedFiles,
    commit_count: node.commitCount?.totalCount ?? null,
    mergeable_status: node.mergeable,
    merge_state_status: node.mergeStateStatus,
    review_decision: node.reviewDecision,
    pull_request_created_at: node.createdAt,
    pull_request_updated_at: node.updatedAt,
  } satisfies NewRow<'pull_requests'>
}

const STATUS = { OPEN: 'open', CLOSED: 'closed', MERGED: 'merged' } as const

/** People can change their login, so their id counts. Programs and deleted accounts only have a login. */
function actorUserId({ databaseId, login }: ActorNode): string {
  return databaseId ? String(databaseId) : `login:${login}`
}

function storeUser(node: ActorNode): void {
  const names = { user_name: node.login, display_name: node.login, avatar_url: node.avatarUrl || null }
  const account = { url: node.url, user_created_at: node.createdAt, user_updated_at: node.updatedAt }
  run(
    db
      .insertInto('pull_request_users')
      .values({ user_id: actorUserId(node), ...names, ...account })
      .onConflict(conflict => conflict.column('user_id').doUpdateSet(names)),
  )
}

/** The open pull requests that were last updated before that time, and so are not among the newest. */
export function findOpenNumbers(repositoryUrl: string, seenBefore: string): number[] {
  const rows = db
    .selectFrom('pull_requests')
    .select('identifier')
    .where('repository_url', '=', repositoryUrl)
    .where('status', '=', 'open')
    .where('pull_request_updated_at', '<', seenBefore)
  return all(rows).flatMap(({ identifier }) => numberOf(identifier) ?? [])
}

/** Reads the number from an identifier such as "#12". */
export function numberOf(identifier: string | null): number | undefined {
  const number = Number.parseInt(identifier?.replace('#', '') ?? '', 10)
  return Number.isNaN(number) ? undefined : number
}

const ARCHIVE_AGE_MONTHS = 6

export function archiveOldPullRequests(repositoryUrl: string): void {
  const cutoff = new Date()
  cutoff.setMonth(cutoff.getMonth() - ARCHIVE_AGE_MONTHS)
  run(
    db
      .deleteFrom('pull_requests')
      .where('repository_url', '=', repositoryUrl)
      .where('status', 'in', ['closed', 'merged'])
      .where('pull_request_updated_at', '<', cutoff.toISOString()),
  )
}
