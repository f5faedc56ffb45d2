/*
 * Turns database rows into the pull request objects that the rest of the program uses.
 * `fetchRelated` is the way in for plain `pull_requests` rows: it loads the related rows for the
 * whole batch, groups them by pull request, and passes each group to `assemblePullRequest`, which
 * builds the final object with the small row converters. Nothing is written, and the related
 * tables refer to a pull request by its `url`.
 */
import type { PullRequest, PullRequestCheck, PullRequestUser } from '#shared/pull-requests.ts'

import { all, db, type Row } from '../../core/db/index.ts'

export function dbRowToUserRow(row: Row<'pull_request_users'>): PullRequestUser {
  return {
    userId: row.user_id,
    userName: row.user_name,
    displayName: row.display_name,
    avatarUrl: row.avatar_url,
    url: row.url,
    userUpdatedAt: row.user_updated_at,
    userCreatedAt: row.user_created_at,
  }
}

export function dbRowToCheckRow(row: Row<'pull_request_checks'>): PullRequestCheck {
  return {
    id: row.id,
    pullRequestUrl: row.pull_request_url,
    commitSha: row.commit_sha,
    name: row.name,
    status: row.status,
    conclusion: row.conclusion,
    detailsUrl: row.details_url,
    startedAt: row.started_at,
    completedAt: row.completed_at,
    workflowName: row.workflow_name,
    appName: row.app_name,
    appLogoUrl: row.app_logo_url,
  }
}

/**
 * `author` must be passed even when it is undefined, so a caller can't forget it. The lists may be
 * left out and then count as empty.
 */
interface Relations {
  author: Row<'pull_request_users'> | undefined
  labels?: Row<'pull_request_labels'>[]
  assignees?: Row<'pull_request_users'>[]
  checks?: Row<'pull_request_checks'>[]
}

/**
 * `isCrossRepository` takes the stored flag if there is one, and a stored false stays false. Only
 * for null are the head and base repository addresses compared, where a missing head address
 * counts as a different repository. A missing author becomes null.
 */
export function assemblePullRequest(
  row: Row<'pull_requests'>,
  { author, labels = [], assignees = [], checks = [] }: Relations,
): PullRequest {
  return {
    url: row.url,
    provider: row.provider,
    repositoryUrl: row.repository_url,
    baseRefName: row.base_ref_name,
    baseRefOid: row.base_ref_oid,
    headRepositoryUrl: row.head_repository_url,
    isCrossRepository: Boolean(row.is_cross_repository ?? row.head_repository_url !== row.repository_url),
    headRefName: row.head_ref_name,
    headRefOid: row.head_ref_oid,
    identifier: row.identifier,
    title: row.title,
    description: row.description,
    status: row.status as PullRequest['status'],
    isDraft: Boolean(row.is_draft),
    additions: row.additions,
    deletions: row.deletions,
    changedFiles: row.changed_files,
    commitCount: row.commit_count,
    mergeableStatus: row.mergeable_status,
    mergeStateStatus: row.merge_state_status,
    reviewDecision: row.review_decision,
    createdAt: row.pull_request_created_at,
    updatedAt: row.pull_request_updated_at,
    author: author ? dbRowToUserRow(author) : null,
    labels: labels.map(({ name, color }) => ({ name, color })),
    assignees: assignees.map(dbRowToUserRow),
    checks: checks.map(dbRowToCheckRow),
    hasHiddenChecks: Boolean(row.has_hidden_checks),
  }
}

/** Reads the labels, checks and people of the pull requests, in a few queries however many there are. */
export function fetchRelated(rows: Row<'pull_requests'>[]): PullRequest[] {
  if (rows.length === 0) return []
  const urls = rows.map(row => row.url)
  const labels = all(db.selectFrom('pull_request_labels').selectAll().where('pull_request_id', 'in', urls))
  const checks = all(db.selectFrom('pull_request_checks').selectAll().where('pull_request_url', 'in', urls))
  // The join yields one row per assignment, so a user assigned to two requests appears twice, each
  // time with another `pull_request_url` to group by. An assignee without a stored user is left
  // out.
  const assignees = all(
    db
      .selectFrom('pull_request_assignees')
      .innerJoin('pull_request_users', 'pull_request_users.user_id', 'pull_request_assignees.user_id')
      .selectAll('pull_request_users')
      .select('pull_request_url')
      .where('pull_request_url', 'in', urls),
  )
  // Requests without an author are skipped, and an author of several is looked up once.
  const authorIds = [...new Set(rows.flatMap(({ author_user_id: id }) => id ?? []))]
  const authors = all(db.selectFrom('pull_request_users').selectAll().where('user_id', 'in', authorIds))

  // Indexing the results first avoids searching through every label, check and assignee again for
  // each pull request.
  const authorById = new Map(authors.map(author => [author.user_id, author]))
  const labelsOf = Map.groupBy(labels, label => label.pull_request_id)
  const checksOf = Map.groupBy(checks, check => check.pull_request_url)
  const assigneesOf = Map.groupBy(assignees, assignee => assignee.pull_request_url)
  // Mapping over `rows` keeps the caller's order, on which the sorting in `listPullRequests`
  // depends. A request without labels, assignees or checks gets undefined from the map, which
  // `assemblePullRequest` replaces with an empty list.
  return rows.map(row =>
    assemblePullRequest(row, {
      author: authorById.get(row.author_user_id ?? ''),
      labels: labelsOf.get(row.url),
      assignees: assigneesOf.get(row.url),
      checks: checksOf.get(row.url),
    }),
  )
}
