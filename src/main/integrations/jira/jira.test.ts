import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'

import { beforeEach, expect, test, vi } from 'vitest'

import { makeCertificate } from '../../../../tests/support/certificate.ts'
import { GATEWAY, startJira, type JiraServer } from '../../../../tests/support/jira.ts'
import { all, db } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { jiraController, jiraIssueProvider as jira } from './index.ts'

let site: JiraServer
let host: string

const text = (...words: string[]) => words.map(word => ({ type: 'text', text: word }))
const node = (type: string, ...content: unknown[]) => ({ type, content })

beforeEach(async () => {
  const closeDatabase = freshDatabase()
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-jira-'))
  const trusted = getCACertificates('default')
  const certificate = makeCertificate(folder)
  setDefaultCACertificates([...trusted, certificate.cert])
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'key'))
  site = await startJira(certificate)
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
  site.issues = { 'APP-1': { summary: 'Crash' } }
  site.found = { 'assignee = currentUser() ORDER BY updated DESC': ['APP-1'] }
  expect(await jira.listIssues({})).toMatchObject({ issues: [{ url: `${site.url}/browse/APP-1`, status: 'To Do' }] })

  expect(jiraController.clearCredentials()).toEqual({ success: true })
  expect(all(db.selectFrom('app_secrets').select('key'))).toEqual([])
  expect(await jira.listIssues({})).toMatchObject({ success: false })
})

test('a token with scopes is used behind the gateway, and links lead to the site itself', async () => {
  const scoped = { siteUrl: `${site.url}${GATEWAY}/`, email: 'ada@example.com', token: 'scoped' }
  site.issues = { 'APP-1': { summary: 'Crash' } }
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
  site.issues = { 'APP-1': { summary: 'One' }, 'APP-2': { summary: 'Two' } }
  expect(await keys(jira.listIssues({}))).toEqual(['APP-2', 'APP-1'])
  expect(await keys(jira.listIssues({ limit: 1 }))).toEqual(['APP-2'])
  site.found['updated >= -365d ORDER BY updated DESC'] = ['APP-1', 'APP-2']
  expect(await keys(jira.listIssues({}))).toEqual(['APP-1', 'APP-2'])
  site.found['reporter = currentUser() ORDER BY updated DESC'] = ['APP-1']
  expect(await keys(jira.listIssues({}))).toEqual(['APP-1'])
})

test('issues are found by key, by number and by text, whatever characters it contains', async () => {
  await connect()
  site.issues = {
    'APP-7': { summary: 'Seven' },
    'P149-7': { summary: 'Another' },
    'APP-8': { summary: 'In utf-8, 7 times' },
  }
  site.found = { 'text ~ "7"': ['APP-8', 'APP-7'], 'text ~ "utf-8"': ['APP-8'], 'text ~ "a\\"b\\\\c"': ['APP-8'] }
  expect(await search('app-7')).toEqual(['APP-7'])
  expect(await search('utf-8')).toEqual(['APP-8'])
  site.moved = { 'OLD-1': 'APP-7' }
  expect(await search('old-1')).toEqual(['APP-7'])
  expect(await search(' 7 ')).toEqual(['APP-7', 'P149-7', 'APP-8'])
  expect(await search('7', 1)).toEqual(['APP-7'])
  expect(await search('a"b\\c')).toEqual(['APP-8'])
  const before = site.requests.length
  expect(await search('  ')).toEqual([])
  expect(site.requests).toHaveLength(before)
})

test('a description is text with all names and addresses, and with a line for each paragraph, item and cell', async () => {
  await connect()
  const items = ['first', 'second'].map(word => node('listItem', node('paragraph', ...text(word))))
  const row = (type: string, ...cells: string[]) =>
    node('tableRow', ...cells.map(cell => node(type, node('paragraph', ...text(cell)))))
  const lineBreak = { type: 'hardBreak', attrs: { text: '\n' } }
  const card = { type: 'inlineCard', attrs: { url: 'https://acme.example/APP-2' } }
  const mention = { type: 'mention', attrs: { id: '5b10', text: '@Ada', accessLevel: '' } }
  const description = node(
    'doc',
    node('paragraph', ...text('It ', 'breaks')),
    node('paragraph', ...text('Often')),
    node('bulletList', ...items),
    node('paragraph', ...text('Steps:'), lineBreak, ...text('1. open the page'), lineBreak, ...text('2. press Save')),
    node('paragraph', ...text('See '), card, ...text(' and ask '), mention),
    node('table', row('tableHeader', 'Browser', 'Result'), row('tableCell', 'Firefox', 'stops')),
  )
  site.issues = { 'APP-1': { summary: 'Crash', description, assignee: { displayName: 'Ada' } } }
  const lines = [
    'It breaks',
    'Often',
    'first',
    'second',
    'Steps:',
    '1. open the page',
    '2. press Save',
    'See https://acme.example/APP-2 and ask @Ada',
    'Browser',
    'Result',
    'Firefox',
    'stops',
  ]
  expect(await jira.searchIssues({ searchTerm: 'APP-1' })).toMatchObject({
    issues: [{ title: 'Crash', description: lines.join('\n'), assignees: ['Ada'] }],
  })
})
