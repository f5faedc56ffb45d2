import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import { startHttpService, type ServiceReply, type ServiceRequest } from '../../../../tests/support/http-service.ts'
import { expectLogged } from '../../../../tests/support/logs.ts'
import { all, db } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import {
  featurebaseController,
  featurebaseIssueProvider as featurebase,
  linearController,
  linearIssueProvider as linear,
  plainController,
  plainIssueProvider as plain,
} from './index.ts'

/** How the test server, which stands for all three services, answers a request with the right key. */
let respond: (request: ServiceRequest) => ServiceReply
let service: Awaited<ReturnType<typeof startHttpService>>

beforeEach(async () => {
  const closeDatabase = freshDatabase()
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-keyed-'))
  service = await startHttpService(request => {
    const isKnown = /^(Bearer )?right$/.test(request.headers.authorization ?? '')
    return isKnown ? respond(request) : { status: 401, body: { errors: [{ message: 'Authentication required' }] } }
  })
  for (const name of ['LINEAR', 'PLAIN', 'FEATUREBASE']) vi.stubEnv(`TOLVAN_${name}_API_URL`, service.url)
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'key'))
  return async () => {
    await service.close()
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    closeDatabase()
    rmSync(folder, { recursive: true })
  }
})

const asked = () => service.requests.at(-1)?.body as { query: string; variables: unknown }
const fails = (error: string) => ({ success: false, error })

test.each([
  {
    tracker: linear,
    controller: linearController,
    answer: { data: { viewer: { displayName: 'ada', organization: { name: 'Acme' } } } },
    name: 'Acme',
    texts: ['A Linear API token is required.', 'Linear token cannot be empty.', 'Authentication required'],
    missing: 'Linear token not set. Connect Linear in settings first.',
  },
  {
    tracker: plain,
    controller: plainController,
    answer: { data: { threads: { edges: [] } } },
    texts: [
      'A Plain API key is required.',
      'Plain API key cannot be empty.',
      'Plain authentication failed. Check your API key.',
    ],
    missing: 'Plain is not configured. Connect Plain in settings.',
  },
  {
    tracker: featurebase,
    controller: featurebaseController,
    answer: { data: [] },
    texts: [
      'A Featurebase API key is required.',
      'Featurebase API key cannot be empty.',
      'Featurebase authentication failed. Check your API key.',
    ],
    missing: 'Featurebase is not configured. Connect Featurebase in settings.',
  },
])(
  '$tracker.type is connected by a key that it accepts',
  async ({ tracker, controller, answer, name, texts, missing }) => {
    respond = () => ({ body: answer })
    const { capabilities } = tracker
    const errors: unknown[] = []
    for (const key of ['', ' ', 'wrong']) errors.push(await controller.saveToken(key))
    expect(errors).toEqual(texts.map(fails))
    expect(all(db.selectFrom('app_secrets').select('key'))).toEqual([])
    expect(await controller.checkConnection()).toEqual({ connected: false, capabilities })
    expect(await tracker.listIssues({})).toEqual(fails(missing))

    expect(await controller.saveToken(' right ')).toEqual({ success: true, workspaceName: name })
    expect(await controller.checkConnection()).toEqual({ connected: true, displayName: name, capabilities })
    expect(JSON.stringify(all(db.selectFrom('app_secrets').selectAll()))).not.toContain('right')
    expect(await tracker.searchIssues({ searchTerm: ' ' })).toEqual({ success: true, issues: [] })

    expect(controller.clearToken()).toEqual({ success: true })
    expect(await controller.checkConnection()).toEqual({ connected: false, capabilities })
  },
)

test('Linear gives open issues, with the branches that it proposes', async () => {
  const issue = {
    identifier: 'ENG-7',
    title: 'Crash',
    description: null,
    url: 'https://linear.app/acme/issue/ENG-7',
    branchName: 'ada/eng-7-crash',
    state: { name: 'Todo' },
    project: null,
    assignee: { name: '', displayName: 'ada' },
    updatedAt: '2026-01-01',
  }
  const nodes = [issue, { ...issue, assignee: null }]
  const isList = ({ body }: ServiceRequest) => (body as { query: string }).query.includes('query ListIssues')
  respond = request => {
    const data = isList(request) ? { issues: { nodes } } : { searchIssues: { nodes }, viewer: { displayName: 'ada' } }
    return { body: { data } }
  }
  expect(await linearController.saveToken('right')).toEqual({ success: true, workspaceName: 'ada' })
  const common = { identifier: 'ENG-7', branchName: 'ada/eng-7-crash', status: 'Todo', provider: 'linear' }
  expect(await linear.listIssues({ limit: 250 })).toMatchObject({
    issues: [
      { ...common, assignees: ['ada'] },
      { ...common, assignees: undefined, description: undefined },
    ],
  })
  expect(asked()).toMatchObject({ variables: { limit: 200 }, query: expect.stringContaining('"canceled"') })
  expect(await linear.searchIssues({ searchTerm: ' crash ' })).toMatchObject({ issues: [common, common] })
  expect(asked().variables).toEqual({ term: 'crash', limit: 20 })
})

test('Plain gives the threads that wait', async () => {
  expectLogged(/Failed to read the issues of a tracker/)
  const thread = { id: 'th_1', ref: 'T-1', title: 'Help', previewText: null, description: 'It breaks', status: 'TODO' }
  const updatedAt = { iso8601: '2026-01-01T00:00:00Z' }
  respond = () => ({
    body: {
      data: {
        threads: { edges: [{ node: { ...thread, updatedAt } }] },
        searchThreads: { edges: [{ node: { thread: { ...thread, ref: null, updatedAt } } }] },
      },
    },
  })
  await plainController.saveToken('right')
  const common = { url: '', title: 'Help', description: 'It breaks', status: 'TODO', updatedAt: updatedAt.iso8601 }
  expect(await plain.listIssues({})).toMatchObject({ issues: [{ ...common, identifier: 'T-1' }] })
  expect(asked().variables).toEqual({ first: 50 })
  expect(await plain.searchIssues({ searchTerm: 'help' })).toMatchObject({
    issues: [{ ...common, identifier: 'th_1' }],
  })
  const before = service.requests.length
  expect(await plain.searchIssues({ searchTerm: 'h' })).toEqual({ success: true, issues: [] })
  expect(service.requests).toHaveLength(before)

  respond = () => ({ status: 403 })
  expect(await plainController.checkConnection()).toMatchObject({ connected: false, error: /cannot read threads/ })
  respond = () => ({ body: { data: null, errors: [{ message: 'Too complex' }] } })
  expect(await plain.listIssues({})).toEqual(fails('Too complex'))
})

test('Featurebase gives posts, as people read them', async () => {
  expectLogged(/Failed to read the issues of a tracker/)
  const content = '<p>Use &lt;b&gt; &amp;amp; &amp;lt;</p><P>or<br />none&nbsp;</P>'
  const status = { name: 'Planned', type: 'active' }
  const post = {
    id: '1',
    slug: 'use-b',
    title: 'Use b',
    postUrl: 'https://acme.featurebase.app/p/use-b',
    content,
    status,
  }
  respond = () => ({
    body: {
      data: [
        { ...post, tags: [{ name: 'ui' }, { name: '' }, { name: 'text' }] },
        { id: '2', content: '<p> </p>' },
      ],
    },
  })
  await featurebaseController.saveToken('right')
  expect(await featurebase.searchIssues({ searchTerm: 'use b' })).toMatchObject({
    issues: [
      { identifier: 'use-b', description: 'Use <b> &amp; &lt;\nor\nnone', project: 'ui, text', status: 'Planned' },
      { identifier: '2', title: '', url: '', description: undefined, project: undefined },
    ],
  })
  const { path, headers } = service.requests.at(-1)!
  expect([path, headers['featurebase-version']]).toEqual([
    '/v2/posts?limit=20&sortBy=recent&sortOrder=desc&q=use+b',
    '2026-01-01.nova',
  ])
  respond = () => ({ status: 422, body: { error: { message: 'The board is closed' } } })
  expect(await featurebase.listIssues({})).toEqual(fails('The board is closed'))
  expect(service.requests.at(-1)?.path).not.toContain('q=')
})
