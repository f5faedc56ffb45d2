import { randomUUID } from 'node:crypto'

import { parseGitHubRepository } from '#shared/github-repository.ts'
import { isRunningCheck } from '#shared/pull-requests.ts'

import { db, first, type NewRow, run, transaction } from '../../core/db/index.ts'
import { getGitHubClient, type GitHubClient } from '../github/index.ts'
import {
  type Answer,
  ask,
  type CheckNode,
  type ChecksAnswer,
  GET_PR_CHECK_RUNS_BY_URL_QUERY,
  present,
} from './queries.ts'
import { numberOf } from './store.ts'

/** Reads the checks of a pull request's last commit from GitHub, and returns whether one is still running. */
export async function readChecks(
  pullRequestUrl: string,
  headRefOid: string,
): Promise<{ hasRunning: boolean } | undefined> {
  const stored = db.deleteFrom('pull_request_checks').where('pull_request_url', '=', pullRequestUrl)
  // Deletes the checks of older commits, even if those of this commit cannot be read.
  run(stored.where('commit_sha', '<>', headRefOid))

  const columns = ['identifier', 'repository_url'] as const
  const request = first(db.selectFrom('pull_requests').select(columns).where('url', '=', pullRequestUrl))
  const number = numberOf(request?.identifier ?? null)
  const repository = parseGitHubRepository(request?.repository_url ?? '')
  if (number === undefined || !repository) return undefined

  const { owner, repo } = repository
  const { nodes, isPartial } = await readAll(await getGitHubClient(), { owner, repo, number })
  const rows = withoutEarlierRuns(nodes).map(toRow)
  transaction(() => {
    run(stored)
    for (const row of rows) {
      const key = { id: randomUUID(), pull_request_url: pullRequestUrl, commit_sha: headRefOid }
      run(db.insertInto('pull_request_checks').values({ ...key, ...row }))
    }
    run(db.updateTable('pull_requests').set({ has_hidden_checks: isPartial }).where('url', '=', pullRequestUrl))
  })
  return { hasRunning: rows.some(isRunningCheck) }
}

/** Tokens with single rights can read commit statuses, but no check runs. */
async function readAll(
  client: GitHubClient,
  request: { owner: string; repo: string; number: number },
): Promise<{ nodes: CheckNode[]; isPartial: boolean }> {
  const nodes: CheckNode[] = []
  let isPartial = false
  for (let cursor: string | null = null; ;) {
    const variables = { ...request, cursor }
    const answer: Answer<ChecksAnswer> = await ask(client, GET_PR_CHECK_RUNS_BY_URL_QUERY, variables)
    const [last] = present(answer.data.repository?.pullRequest?.commits.nodes)
    const page = last?.commit.statusCheckRollup?.contexts
    nodes.push(...present(page?.nodes))
    isPartial ||= answer.isPartial
    if (!page?.pageInfo.hasNextPage) return { nodes, isPartial }
    cursor = page.pageInfo.endCursor
  }
}

/** When a check runs again, GitHub lists the earlier run beside the new one. */
function withoutEarlierRuns(nodes: readonly CheckNode[]): CheckNode[] {
  const newest = new Map<string, CheckNode>()
  for (const node of nodes) {
    const check = JSON.stringify(identify(node))
    const other = newest.get(check)
    if (!other || startOf(node) >= startOf(other)) newest.set(check, node)
  }
  return [...newest.values()]
}

/** The same job can run for a push and for a pull request, and both results count. */
function identify(node: CheckNode): unknown[] {
  if (!('name' in node)) return [node.context]
  const { app, workflowRun } = node.checkSuite ?? {}
  return [node.name, app?.name, workflowRun?.workflow.name, workflowRun?.event]
}

/** GitHub's times are compared as texts. A run that has not started yet is the newest. */
function startOf(node: CheckNode): string {
  return ('name' in node ? node.startedAt : node.createdAt) ?? '9999'
}

type CheckRow = Omit<NewRow<'pull_request_checks'>, 'id' | 'pull_request_url' | 'commit_sha'>

function toRow(node: CheckNode): CheckRow {
  if ('name' in node) {
    const { name, status, conclusion, detailsUrl, startedAt, completedAt, checkSuite } = node
    return {
      name,
      status,
      conclusion: conclusion ?? 'NEUTRAL',
      details_url: detailsUrl,
      started_at: startedAt,
      completed_at: completedAt,
      workflow_name: checkSuite?.workflowRun?.workflow.name,
      app_name: checkSuite?.app?.name,
      app_logo_url: checkSuite?.app?.logoUrl,
    }
  }
  const { context, state, targetUrl, createdAt } = node
  const isPending = state === 'PENDING' || state === 'EXPECTED'
  return {
    name: context,
    status: isPending ? 'IN_PROGRESS' : 'COMPLETED',
    conclusion: CONCLUSIONS[state] ?? 'NEUTRAL',
    details_url: targetUrl,
    started_at: createdAt,
    completed_at: isPending ? null : createdAt,
  }
}

/** Translates the states of commit statuses to the conclusions of check runs. */
const CONCLUSIONS: Record<string, string> = { SUCCESS: 'SUCCESS', FAILURE: 'FAILURE', ERROR: 'FAILURE' }
