import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'

import { beforeEach, expect, test, vi } from 'vitest'

import { makeCertificate } from '../../../../tests/support/certificate.ts'
import { startHttpService, type ServiceReply } from '../../../../tests/support/http-service.ts'
import { all, db } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { jiraController, jiraIssueProvider as jira } from './index.ts'

interface StoredIssue {
  summary: string
  description?: unknown
  assignee?: { displayName: string } | null
}

let issues: Record<string, StoredIssue>
let site: Awaited<ReturnType<typeof startHttpService>>
let host: string
/** The keys that a query finds. */
let found: Record<string, string[]>
/** The present keys of issues that were moved to another project, by their old ones. */
let moved: Record<string, string>

const text = (...words: string[]) => words.map(word => ({ type: 'text', text: word }))
const node = (type: string, ...content: unknown[]) => ({ type, content })

beforeEach(async () => {
  const closeDatabase = freshDatabase()
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-jira-'))
  const trusted = getCACertificates('default')
  const certificate = makeCertificate(folder)
  setDefaultCACertificates([...trusted, certificate.cert])
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'key'))
  vi.spyOn(console, 'warn').mockReturnValue()
  issues = {}
  found = {}
  moved = {}
  site = await startHttpService(respond, certificate)
  host = new URL(site.url).host
  return async () => {
    await site.close()
    setDefaultCACertificates(trusted)
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    closeDatabase()
    rmSync(folder, { recursive: true })
  }
})

const GATEWAY = '/ex/jira/1a2b'

/** Answers as Jira's cloud service does. A token with scopes is only accepted behind the gateway's path. */
function respond({
  path: fullPath,
  headers,
  body,
}: {
  path: string
  headers: { authorization?: string }
  body: unknown
}): ServiceReply {
  const login = Buffer.from(headers.authorization?.split(' ')[1] ?? '', 'base64').toString()
  const isGateway = fullPath.startsWith(GATEWAY)
  const path = isGateway ? fullPath.slice(GATEWAY.length) : fullPath
  if (login !== `ada@example.com:${isGateway ? 'scoped' : 'secret'}`)
    return { status: 401, text: 'Client must be authenticated to access this resource.' }
  const read = (named: string[]) =>
    named.flatMap(key => (issues[key] ? { key, fields: { ...issues[key], status: { name: 'To Do' } } } : []))
  const { jql = '', issueIdsOrKeys = [] } = (body ?? {}) as { jql?: string; issueIdsOrKeys?: string[] }
  switch (path) {
    case '/rest/api/3/myself':
      return { body: { displayName: 'Ada' } }
    case '/rest/api/3/serverInfo':
      return { body: { baseUrl: 'https://acme.atlassian.net' } }
    case '/rest/api/3/search/jql':
      return { body: { issues: read(found[jql] ?? []), isLast: true } }
    case '/rest/api/3/issue/bulkfetch':
      return { body: { issues: read(issueIdsOrKeys.map(key => moved[key] ?? key)).toReversed(), issueErrors: [] } }
    case '/rest/api/3/issue/picker?query=&currentJQL=':
      return { body: { sections: [{ issues: [{ key: 'APP-2' }, { key: 'APP-1' }] }, { issues: [{ key: 'APP-2' }] }] } }
    case '/rest/api/3/project':
      return { body: Array.from({ length: 150 }, (_, index) => ({ key: index === 0 ? 'APP' : `P${index}` })) }
    default:
      return { status: 404, body: { errorMessages: ['Not found'], errors: {} } }
  }
}

const connect = (siteUrl = host) =>
  jiraController.saveCredentials({ siteUrl, email: ' ada@example.com ', token: 'secret' })

async function keys(answer: ReturnType<typeof jira.listIssues>): Promise<string[]> {
  const result = await answer
  if (!result.success) throw new Error(result.error)
  return result.issues.map(({ identifier }) => identifier)
}
const search = (searchTerm: string, limit?: number) => keys(jira.searchIssues({ searchTerm, limit }))

test('the address of any page leads to the site, and only what it accepts is stored', async () => {
  const required = { success: false, error: 'Site URL, email, and API token are required.' }
  expect(await connect(' ')).toEqual(required)
  expect(await connect('my site')).toEqual({ success: false, error: 'A valid Jira site URL is required.' })
  expect(await jiraController.checkConnection()).toEqual({ connected: false, capabilities: jira.capabilities })
  expect(await jira.listIssues({})).toEqual({ success: false, error: 'Jira credentials not set.' })
  const wrong = { siteUrl: host, email: 'ada@example.com', token: 'wrong' }
  const refusal = 'Jira API error 401: Client must be authenticated to access this resource.'
  expect(await jiraController.saveCredentials(wrong)).toEqual({ success: false, error: refusal })
  expect(all(db.selectFrom('app_secrets').select('key'))).toEqual([])

  expect(await connect(`${site.url}/jira/projects?a=1`)).toEqual({ success: true, displayName: 'Ada' })
  expect(await jiraController.checkConnection()).toMatchObject({ connected: true, displayName: 'Ada' })
  issues = { 'APP-1': { summary: 'Crash' } }
  found = { 'assignee = currentUser() ORDER BY updated DESC': ['APP-1'] }
  expect(await jira.listIssues({})).toMatchObject({ issues: [{ url: `${site.url}/browse/APP-1`, status: 'To Do' }] })

  expect(jiraController.clearCredentials()).toEqual({ success: true })
  expect(all(db.selectFrom('app_secrets').select('key'))).toEqual([])
  expect(await jira.listIssues({})).toMatchObject({ success: false })
})

test('a token with scopes is used behind the gateway, and links lead to the site itself', async () => {
  const scoped = { siteUrl: `${site.url}${GATEWAY}/`, email: 'ada@example.com', token: 'scoped' }
  issues = { 'APP-1': { summary: 'Crash' } }
  const url = async () => {
    expect(await jiraController.saveCredentials(scoped)).toEqual({ success: true, displayName: 'Ada' })
    const result = await jira.searchIssues({ searchTerm: 'APP-1' })
    return result.success && result.issues[0]?.url
  }
  expect(await url()).toBe('https://acme.atlassian.net/browse/APP-1')
  site.answer(`${GATEWAY}/rest/api/3/serverInfo`, () => ({ status: 403, body: { errorMessages: ['No scope'] } }))
  expect(await url()).toBe('')
})

test('the list has what concerns the person most', async () => {
  await connect()
  issues = { 'APP-1': { summary: 'One' }, 'APP-2': { summary: 'Two' } }
  expect(await keys(jira.listIssues({}))).toEqual(['APP-2', 'APP-1'])
  expect(await keys(jira.listIssues({ limit: 1 }))).toEqual(['APP-2'])
  found['updated >= -365d ORDER BY updated DESC'] = ['APP-1', 'APP-2']
  expect(await keys(jira.listIssues({}))).toEqual(['APP-1', 'APP-2'])
  found['reporter = currentUser() ORDER BY updated DESC'] = ['APP-1']
  expect(await keys(jira.listIssues({}))).toEqual(['APP-1'])
})

test('issues are found by key, by number and by text, whatever characters it contains', async () => {
  await connect()
  issues = {
    'APP-7': { summary: 'Seven' },
    'P149-7': { summary: 'Another' },
    'APP-8': { summary: 'In utf-8, 7 times' },
  }
  found = { 'text ~ "7"': ['APP-8', 'APP-7'], 'text ~ "utf-8"': ['APP-8'], 'text ~ "a\\"b\\\\c"': ['APP-8'] }
  expect(await search('app-7')).toEqual(['APP-7'])
  expect(await search('utf-8')).toEqual(['APP-8'])
  moved = { 'OLD-1': 'APP-7' }
  expect(await search('old-1')).toEqual(['APP-7'])
  expect(await search(' 7 ')).toEqual(['APP-7', 'P149-7', 'APP-8'])
  expect(await search('7', 1)).toEqual(['APP-7'])
  expect(await search('a"b\\c')).toEqual(['APP-8'])
  const before = site.requests.length
  expect(await search('  ')).toEqual([])
  expect(site.requests).toHaveLength(before)
})

test('a description is text, with a line for each paragraph and each item', async () => {
  await connect()
  const items = ['first', 'second'].map(word => node('listItem', node('paragraph', ...text(word))))
  const description = node(
    'doc',
    node('paragraph', ...text('It ', 'breaks')),
    node('paragraph', ...text('Often')),
    node('bulletList', ...items),
  )
  issues = { 'APP-1': { summary: 'Crash', description, assignee: { displayName: 'Ada' } } }
  expect(await jira.searchIssues({ searchTerm: 'APP-1' })).toMatchObject({
    issues: [{ title: 'Crash', description: 'It breaks\nOften\nfirst\nsecond', assignees: ['Ada'] }],
  })
})
