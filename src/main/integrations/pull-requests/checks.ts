import { randomUUID } from 'node:crypto'

import { parseGitHubRepository } from '#shared/github-repository.ts'

import { db, first, type NewRow, run, transaction } from '../../core/db/index.ts'
import { getGitHubClient, type GitHubClient } from '../github/index.ts'
import { ask, type CheckNode, type ChecksAnswer, GET_PR_CHECK_RUNS_BY_URL_QUERY } from './queries.ts'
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
  const nodes = await readAll(await getGitHubClient(), { owner, repo, number })
  transaction(() => {
    run(stored)
    for (const node of nodes) {
      const row = { id: randomUUID(), pull_request_url: pullRequestUrl, commit_sha: headRefOid, ...toRow(node) }
      run(db.insertInto('pull_request_checks').values(row))
    }
  })
  return { hasRunning: nodes.some(isRunning) }
}

async function readAll(
  client: GitHubClient,
  request: { owner: string; repo: string; number: number },
): Promise<CheckNode[]> {
  const nodes: CheckNode[] = []
  for (let cursor: string | null = null; ;) {
    const answer: ChecksAnswer = await ask(client, GET_PR_CHECK_RUNS_BY_URL_QUERY, { ...request, cursor })
    const page = answer.repository?.pullRequest?.commits.nodes[0]?.commit.statusCheckRollup?.contexts
    nodes.push(...(page?.nodes ?? []))
    if (!page?.pageInfo.hasNextPage) return nodes
    cursor = page.pageInfo.endCursor
  }
}

function toRow(node: CheckNode): Omit<NewRow<'pull_request_checks'>, 'id' | 'pull_request_url' | 'commit_sha'> {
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
  const isPending = state === 'PENDING'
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

function isRunning(node: CheckNode): boolean {
  return 'name' in node
    ? ['IN_PROGRESS', 'QUEUED', 'WAITING', 'PENDING'].includes(node.status)
    : node.state === 'PENDING'
}
