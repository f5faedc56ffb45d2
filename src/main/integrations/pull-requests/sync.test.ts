import { beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { type Mirror, openMirror } from '../../../../tests/support/mirror.ts'
import { all, db } from '../../core/db/index.ts'
import { githubConnectionService } from '../github/index.ts'
import { pullRequestController as requests } from './index.ts'
import type { CheckNode } from './queries.ts'
import { prSyncEngine as engine } from './sync-engine.ts'

const APP = 'https://github.com/acme/app'

let { github, app, updated, told, asked }: Mirror = {} as Mirror

beforeEach(async () => {
  const mirror = await openMirror()
  ;({ github, app, updated, told, asked } = mirror)
  return mirror.close
})

async function sync(): Promise<string[]> {
  engine.sync(APP)
  return told()
}

const cursors = () =>
  Object.fromEntries(
    all(db.selectFrom('kv').select(['key', 'value']).where('key', 'like', 'pr:%')).map(row => [
      row.key,
      JSON.parse(row.value),
    ]),
  )
const stored = () => all(db.selectFrom('pull_requests').select(['identifier', 'status']).orderBy('url'))

test('a repository is read once as a whole, and then only what changed', async () => {
  for (let count = 0; count < 60; count++) app.add()
  engine.sync(APP)
  expect(await sync()).toEqual(['0', '25/60', '50/60', '60/60', 'full done 60'])
  expect(asked('syncPullRequests')).toBe(3)
  expect(cursors()[`pr:fullsync:${APP}`]).toEqual({ lastUpdatedAt: app.requests.get(60)?.updatedAt, done: true })

  app.change(7, { title: 'Better' })
  app.add()
  // The newest one of the last sync is read again.
  expect(await sync()).toEqual(['0', '3', 'incremental done 3'])
  expect(await sync()).toEqual(['0', '1', 'incremental done 1'])
  expect(asked('incrementalSyncPullRequests')).toBe(2)
  expect(await requests.listPullRequests('p', { repositoryUrl: APP, searchQuery: 'better' })).toMatchObject({
    data: { prs: [{ identifier: '#7' }] },
  })
  expect(stored()).toHaveLength(61)
})

test('of a large repository the newest are read, and the open ones that are stored', async () => {
  for (let count = 0; count < 400; count++) app.add()
  const pages = Array.from({ length: 12 }, (_, page) => `${(page + 1) * 25}/300`)
  expect(await sync()).toEqual(['0', ...pages, 'full done 300'])
  expect([asked('syncPullRequests'), stored().length]).toEqual([12, 300])
  expect(await sync()).toEqual(['0', '1', 'incremental done 1'])

  // Between the syncs one was deleted, two were merged, and then all others changed.
  app.requests.delete(398)
  for (const number of [399, 400]) app.change(number, { state: 'MERGED' })
  for (let number = 1; number < 398; number++) app.change(number)
  expect(await sync()).toEqual(['0', '50', '100', '150', '200', '250', 'incremental done 300'])
  expect(cursors()).toEqual({})
  expect(await sync()).toEqual(['0', ...pages, 'full done 300'])
  const merged = ['#399', '#400'].map(identifier => ({ identifier, status: 'merged' }))
  expect(stored().filter(({ status }) => status !== 'open')).toEqual(merged)
})

test('a new full sync replaces the running one, whose late answers are ignored', async () => {
  for (let count = 0; count < 60; count++) app.add()
  const held = Promise.withResolvers<'as usual'>()
  github.disturb('POST /graphql', 'as usual', held.promise, 'as usual', held.promise)
  engine.sync(APP)
  await vi.waitFor(() => expect(github.requests).toHaveLength(2))
  engine.forceFullSync(APP)
  await vi.waitFor(() => expect(github.requests).toHaveLength(4))
  held.resolve('as usual')
  engine.sync(APP)
  expect(await told()).toEqual(['0', '25/60', '0', '25/60', '50/60', '60/60', 'full done 60'])
  expect(asked('syncPullRequests')).toBe(5)
  expect(await sync()).toEqual(['0', '1', 'incremental done 1'])
})

test('a sync that was interrupted goes on where it was', async () => {
  expectLogged(/PrSyncEngine: sync failed/)
  for (let count = 0; count < 60; count++) app.add()
  const never = new Promise<never>(() => {})
  github.disturb('POST /graphql', 'as usual', never)
  engine.sync(APP)
  await vi.waitFor(() => expect(github.requests).toHaveLength(2))
  engine.cancel(APP)
  expect(await told()).toEqual(['0', '25/60', 'full cancelled'])
  const documentation_url = 'https://docs.github.com'
  github.disturb('POST /graphql', { status: 401, body: { message: 'Bad credentials', documentation_url } })
  expect(await sync()).toEqual(['0', expect.stringMatching(/^full error .*no longer accepts your sign-in/)])
  expect(await sync()).toEqual(['0', '25/60', '35/60', 'full done 35'])
  expect(stored()).toHaveLength(60)

  for (let number = 1; number <= 60; number++) app.change(number, { state: 'CLOSED' })
  github.disturb('POST /graphql', 'as usual', { status: 403, text: '<html>No</html>' })
  expect(await sync()).toEqual(['0', '50', 'incremental error GitHub answered with status 403'])
  expect(await sync()).toEqual(['0', '10', 'incremental done 10'])
  expect(new Set(stored().map(({ status }) => status))).toEqual(new Set(['closed']))
})

test('pull requests that are opened in an empty repository are found', async () => {
  expect(await sync()).toEqual(['0', '0/0', 'full done 0'])
  app.add()
  expect(await sync()).toEqual(['0', '1', 'incremental done 1'])
})

test('old ones that are closed are forgotten', async () => {
  const longAgo = new Date()
  longAgo.setMonth(longAgo.getMonth() - 7)
  const updatedAt = longAgo.toISOString()
  for (const state of ['CLOSED', 'MERGED', 'OPEN'] as const) app.add({ state, updatedAt })
  app.add({ state: 'CLOSED', updatedAt: new Date().toISOString() })
  await sync()
  expect(stored()).toEqual([
    { identifier: '#3', status: 'open' },
    { identifier: '#4', status: 'closed' },
  ])
})

test('people, labels and places are kept as GitHub says', async () => {
  const { author, request } = {
    author: {
      login: 'ada',
      avatarUrl: '',
      url: 'https://github.com/ada',
      databaseId: 7,
      createdAt: 'c',
      updatedAt: 'u',
    },
    request: { labels: { nodes: [{ name: 'bug', color: 'ff0000' }] } },
  }
  const robot = { login: 'robot', avatarUrl: 'https://example.com/robot.png', url: 'https://github.com/apps/robot' }
  app.add({
    ...request,
    author,
    assignees: { nodes: [author, robot] },
    headRepository: { url: 'https://github.com/Ada/App' },
  })
  app.add({ author: robot, headRepository: null, isDraft: true })
  const find = async (number: number) => {
    const answer = await requests.refreshPullRequest(APP, number)
    return answer.success ? answer.data.pr : undefined
  }
  const ada = { userId: '7', userName: 'ada', displayName: 'ada', avatarUrl: null, userCreatedAt: 'c' }
  expect(await find(1)).toMatchObject({
    headRepositoryUrl: 'https://github.com/ada/app',
    author: ada,
    assignees: [ada, { userId: 'login:robot', userCreatedAt: null }],
    labels: [{ name: 'bug', color: 'ff0000' }],
    status: 'open',
    isDraft: false,
    identifier: '#1',
  })
  expect(await find(2)).toMatchObject({
    headRepositoryUrl: APP,
    isCrossRepository: true,
    isDraft: true,
    labels: [],
    assignees: [],
  })

  app.change(1, { author: { ...author, login: 'countess' }, labels: { nodes: [] }, assignees: { nodes: [] } })
  expect(await find(1)).toMatchObject({ author: { userId: '7', userName: 'countess' }, labels: [], assignees: [] })
  expect(updated.map(({ identifier }) => identifier)).toEqual(['#1', '#2', '#1'])
})

test('a repository keeps its pull requests when it is renamed', async () => {
  app.add()
  app.add({ headRepository: { url: 'https://github.com/eve/app' } })
  await sync()
  // GitHub answers under the old name too.
  const place = { url: 'https://github.com/Acme/NewApp' }
  for (const number of [1, 2]) app.change(number, { url: `${place.url}/pull/${number}`, baseRepository: place })
  app.change(1, { headRepository: place })
  await sync()
  const columns = ['url', 'repository_url', 'head_repository_url'] as const
  expect(all(db.selectFrom('pull_requests').select(columns).orderBy('url'))).toEqual([
    { url: `${place.url}/pull/1`, repository_url: APP, head_repository_url: APP },
    { url: `${place.url}/pull/2`, repository_url: APP, head_repository_url: 'https://github.com/eve/app' },
  ])
})

test('what is gone or hidden is left out, and the rest is stored', async () => {
  const person = (login: string) => ({ login, avatarUrl: '', url: `https://github.com/${login}` })
  app.add({ headRepository: { url: 'https://github.com/big-corp/app' }, author: person('big-corp') })
  app.add({
    labels: { nodes: [null, { name: 'bug', color: null }] },
    assignees: { nodes: [person('ada'), person('big-corp')] },
  })
  app.add()
  github.hide('big-corp')
  github.hide('acme/app/pull/3')
  expect(await sync()).toEqual(['0', '3/3', 'full done 3'])
  const answer = await requests.listPullRequests('p', { repositoryUrl: APP, sort: 'oldest' })
  expect(answer).toMatchObject({
    data: {
      prs: [
        { identifier: '#1', author: null, headRepositoryUrl: APP, isCrossRepository: true },
        { identifier: '#2', labels: [{ name: 'bug' }], assignees: [{ userName: 'ada' }], isCrossRepository: false },
      ],
    },
  })
  app.change(2, { title: 'Better' })
  expect(await sync()).toEqual(['0', '1', 'incremental done 1'])
})

test('while GitHub wants no more requests, none is sent for any repository', async () => {
  expectLogged(/withRetry: retrying after error/, /PrSyncEngine: sync failed/)
  app.add()
  github.limit('burst', 1)
  expect(await sync()).toEqual(['0', '1/1', 'full done 1'])
  expect(github.requests).toHaveLength(2)

  github.limit('hourly', 1800)
  const refused = expect.stringMatching(/^incremental error GitHub has had too many requests, .* at \d+:\d+/)
  expect(await sync()).toEqual(['0', refused])
  expect(github.requests).toHaveLength(3)
  engine.sync('https://github.com/acme/other')
  expect(await told()).toEqual(['0', expect.stringContaining('too many requests')])
  expect(github.requests).toHaveLength(3)
  vi.setSystemTime(Date.now() + 1_801_000)
  expect(await sync()).toEqual(['0', '1', 'incremental done 1'])
  vi.useRealTimers()
})

const run = (status: string, conclusion: string | null, { name = 'build', event = 'push', workflow = 'CI' } = {}) => {
  const checkSuite = { app: { name: 'Actions', logoUrl: 'logo' }, workflowRun: { event, workflow: { name: workflow } } }
  const startedAt: string | null = '2026-01-01T10:00:00Z'
  return { name, status, conclusion, detailsUrl: 'page', startedAt, completedAt: null, checkSuite }
}
const status = (state: string, context = 'deploy') => {
  return { context, state, targetUrl: null, createdAt: '2026-01-01T10:00:00Z' }
}

test('a token with single rights reads the commit statuses, and says that there are more checks', async () => {
  const { url } = app.add()
  await sync()
  app.checks.set(1, [run('COMPLETED', 'FAILURE'), status('SUCCESS')])
  const read = async (token: string) => {
    await githubConnectionService.storeToken(token)
    await requests.syncChecks(url, 'head')
    return updated.at(-1)
  }
  const [limited, usual] = [github.addUser('ada', {}, 'fine-grained'), github.addUser('ada')]
  expect(await read(limited)).toMatchObject({ checks: [{ name: 'deploy' }], hasHiddenChecks: true })
  expect(await read(usual)).toMatchObject({ checks: [{ name: 'build' }, {}], hasHiddenChecks: false })
})

test('checks are read as a whole, once for all who ask', async () => {
  expectLogged(/PrSyncEngine: syncChecks failed/)
  const { url } = app.add()
  const ask = async (commit = 'head') => {
    const answer = await requests.syncChecks(url, commit)
    return answer.success && answer.data.hasRunning
  }
  const checks = () => updated.at(-1)?.checks.map(check => [check.name, check.status, check.conclusion])
  expect(await ask()).toBe(false)
  expect(github.requests).toEqual([])

  await sync()
  app.checks.set(
    1,
    Array.from({ length: 150 }, (_, index) => run('COMPLETED', 'SUCCESS', { name: `build ${index}` })),
  )
  expect(await Promise.all([ask(), ask()])).toEqual([false, false])
  expect([asked('getPrCheckRunsByUrl'), updated.length]).toEqual([2, 1])
  expect(new Set(updated[0]?.checks.map(({ id }) => id)).size).toBe(150)
  expect(updated[0]?.checks[0]).toMatchObject({
    commitSha: 'head',
    workflowName: 'CI',
    appName: 'Actions',
    startedAt: '2026-01-01T10:00:00Z',
  })

  app.checks.set(1, [run('QUEUED', null), status('ERROR'), status('EXPECTED', 'review')])
  expect(await ask('next')).toBe(true)
  expect(checks()).toEqual([
    ['build', 'QUEUED', 'NEUTRAL'],
    ['deploy', 'COMPLETED', 'FAILURE'],
    ['review', 'IN_PROGRESS', 'NEUTRAL'],
  ])
  app.checks.set(1, [run('REQUESTED', null)])
  expect(await ask('next')).toBe(true)
  app.checks.set(1, [status('PENDING')])
  expect(await ask('next')).toBe(true)
  expect(checks()).toEqual([['deploy', 'IN_PROGRESS', 'NEUTRAL']])

  // The checks of the last commit do not apply to a new one.
  github.disturb('POST /graphql', { status: 403 })
  expect(await ask('newest')).toBe(false)
  expect(all(db.selectFrom('pull_request_checks').selectAll())).toEqual([])
})

test('a check that ran again has the result of its newest run', async () => {
  const { url } = app.add()
  await sync()
  const read = async (...nodes: CheckNode[]) => {
    app.checks.set(1, nodes)
    const answer = await requests.syncChecks(url, 'head')
    const found = updated.at(-1)?.checks.map(({ name, workflowName, conclusion }) => [workflowName ?? name, conclusion])
    return { isRunning: answer.success && answer.data.hasRunning, found }
  }
  const later = { startedAt: '2026-01-01T11:00:00Z' }
  const failed = run('COMPLETED', 'FAILURE')
  const passed = { ...run('COMPLETED', 'SUCCESS'), ...later }
  const passedStatus = { ...status('SUCCESS'), createdAt: later.startedAt }
  const ofRequest = run('COMPLETED', 'FAILURE', { event: 'pull_request' })
  const ofOther = run('COMPLETED', 'FAILURE', { workflow: 'Nightly' })
  // It was replaced while it waited for a machine, and never ends.
  const waiting = run('QUEUED', null)
  expect(await read(failed, ofRequest, status('PENDING'), passed, waiting, ofOther, passedStatus)).toEqual({
    isRunning: false,
    found: [
      ['CI', 'SUCCESS'],
      ['CI', 'FAILURE'],
      ['deploy', 'SUCCESS'],
      ['Nightly', 'FAILURE'],
    ],
  })
  expect(await read({ ...waiting, startedAt: null }, passed)).toEqual({ isRunning: true, found: [['CI', 'NEUTRAL']] })
})
