import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import { startGitHubServer, type GitHubServer } from '../../../../tests/support/github-server.ts'
import { expectLogged } from '../../../../tests/support/logs.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { githubConnectionService } from '../github/index.ts'
import { githubIssueProvider } from './github-issues.ts'

let github: GitHubServer
let token: string

beforeEach(async () => {
  const closeDatabase = freshDatabase()
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-issues-'))
  github = await startGitHubServer()
  // With an empty PATH no `gh` is found whose token would be used.
  const env = { ...github.env, TOLVAN_KEY_FILE: join(folder, 'key'), PATH: '' }
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  token = github.addUser('ada')
  await githubConnectionService.storeToken(token)
  return async () => {
    githubConnectionService.logout()
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    await github.close()
    closeDatabase()
    rmSync(folder, { recursive: true })
  }
})

const { listIssues, searchIssues, checkConnection } = githubIssueProvider
const issue = {
  number: 7,
  title: 'It breaks',
  html_url: 'https://github.com/acme/app/issues/7',
  repository_url: 'https://api.github.com/repos/Acme/App',
  state: 'open',
  updated_at: '2026-01-02T03:04:05Z',
  assignees: [{ login: 'ada' }, { login: '' }],
  body: 'Often',
}

test('open issues are listed and searched, also after the repository was renamed', async () => {
  github.addRepository('acme', 'old-app')
  github.rename('acme/old-app', 'acme/app')
  const asked: Record<string, string>[] = []
  github.rest('GET /search/issues', ({ query }) => {
    asked.push(Object.fromEntries(query))
    const stranger = { ...issue, repository_url: 'https://api.github.com/repos/stranger/app' }
    return { body: { items: [stranger, issue, { ...issue, number: 8, body: null, assignees: undefined }] } }
  })
  const repositoryUrl = 'git@github.com:acme/old-app.git'
  const common = { provider: 'github', title: issue.title, url: issue.html_url, status: 'open' }
  expect(await listIssues({ repositoryUrl })).toEqual({
    success: true,
    issues: [
      {
        ...common,
        identifier: '#7',
        description: 'Often',
        assignees: ['ada'],
        updatedAt: issue.updated_at,
        fetchedAt: expect.stringMatching(/Z$/),
      },
      expect.objectContaining({ ...common, identifier: '#8', description: undefined, assignees: [] }),
    ],
  })
  await searchIssues({ repositoryUrl, searchTerm: ' login fails ', limit: 500 })
  await searchIssues({ repositoryUrl, searchTerm: 'crash OR freeze' })
  expect(await searchIssues({ repositoryUrl, searchTerm: '  ' })).toEqual({ success: true, issues: [] })
  const order = { sort: 'updated', order: 'desc' }
  expect(asked).toEqual([
    { q: 'repo:acme/app is:issue is:open', per_page: '50', ...order },
    { q: 'login fails repo:acme/app is:issue is:open', per_page: '100', ...order },
    { q: '(crash OR freeze) repo:acme/app is:issue is:open', per_page: '20', ...order },
  ])
})

test('an open issue is found by its number and by the address of its page, before others', async () => {
  github.addRepository('acme', 'app')
  const other = { ...issue, number: 8 }
  github.rest('GET /search/issues', () => ({ body: { items: [other, issue] } }))
  const answers: Record<number, object> = {
    7: issue,
    9: { ...issue, number: 9, state: 'closed' },
    10: { ...issue, number: 10, pull_request: {} },
    11: { ...issue, number: 11, repository_url: 'https://api.github.com/repos/acme/moved' },
  }
  for (const [number, body] of Object.entries(answers)) {
    github.rest(`GET /repos/acme/app/issues/${number}`, () => ({ body }))
  }
  const find = async (searchTerm: string) => {
    const result = await searchIssues({ repositoryUrl: 'https://github.com/acme/app', searchTerm })
    return result.success && result.issues.map(({ identifier }) => identifier)
  }
  for (const term of ['7', ' #7 ', 'https://github.com/Acme/App/issues/7#issuecomment-1']) {
    expect(await find(term)).toEqual(['#7', '#8'])
  }
  for (const term of ['#9', '#10', '#11', '#12', 'https://github.com/stranger/app/issues/7', '7 days']) {
    expect(await find(term)).toEqual(['#8', '#7'])
  }
})

test('a failed request is an error, but nothing is requested while GitHub is not connected', async () => {
  expectLogged(/Failed to read the issues of a GitHub repository/)
  const repositoryUrl = 'https://github.com/acme/app'
  const needed = { success: false, error: 'Repository URL is required.' }
  expect([await listIssues({}), await searchIssues({ repositoryUrl: 'x', searchTerm: '' })]).toEqual([needed, needed])
  expect(await checkConnection()).toMatchObject({ connected: true, displayName: 'ada' })
  github.revoke(token)
  expect(await checkConnection()).toMatchObject({ connected: true, displayName: undefined })
  expect(await listIssues({ repositoryUrl })).toMatchObject({
    error: expect.stringContaining('no longer accepts your sign-in'),
  })
  githubConnectionService.logout()
  expect(await checkConnection()).toMatchObject({ connected: false })
  expect(await listIssues({ repositoryUrl })).toEqual({ success: true, issues: [] })
})
