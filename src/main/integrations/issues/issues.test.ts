import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { IssueProviderType } from '#shared/issues.ts'

import { startForgejo, startGitLab } from '../../../../tests/support/hosted-trackers.ts'
import { startHttpService, type ServiceReply } from '../../../../tests/support/http-service.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { githubIssueProvider } from '../github-issues/index.ts'
import { forgejoController, forgejoIssueProvider, gitlabController } from '../hosted-trackers/index.ts'
import { linearController } from '../keyed-trackers/index.ts'
import { issueController as requests } from './index.ts'

beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-issues-'))
  const closeDatabase = freshDatabase()
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'key'))
  vi.stubEnv('PATH', '')
  return () => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    closeDatabase()
    rmSync(folder, { recursive: true })
  }
})

test('a tracker that never answers delays the others by 8 seconds at most', async () => {
  const [gitlab, forgejo] = await Promise.all([startGitLab(), startForgejo()])
  onTestFinished(gitlab.close)
  onTestFinished(forgejo.close)
  expect(await gitlabController.saveCredentials(gitlab)).toMatchObject({ success: true })
  expect(await forgejoController.saveCredentials(forgejo)).toMatchObject({ success: true })

  const asked = Promise.withResolvers<void>()
  gitlab.answer('/code/api/v4/user', () => {
    asked.resolve()
    return new Promise(() => {})
  })
  const others = [githubIssueProvider, forgejoIssueProvider].map(provider => vi.spyOn(provider, 'checkConnection'))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const answer = requests.checkAllConnections()
  await Promise.all([asked.promise, ...others.map(({ mock }) => mock.results[0]?.value)])
  await vi.advanceTimersByTimeAsync(8000)
  const statuses = await answer
  expect(statuses).toMatchObject({
    github: { connected: false },
    gitlab: { connected: false, error: 'Connection check timed out after 8000ms.' },
    forgejo: { connected: true, displayName: 'ada' },
  })
  const order = ['linear', 'github', 'jira', 'gitlab', 'forgejo', 'featurebase', 'plain']
  expect(Object.keys(statuses)).toEqual(order)
})

test('a tracker that accepts the credentials after the person has cancelled stays disconnected', async () => {
  const answer = Promise.withResolvers<ServiceReply>()
  const service = await startHttpService(() => answer.promise)
  onTestFinished(service.close)
  vi.stubEnv('TOLVAN_LINEAR_API_URL', service.url)
  const connect = {
    gitlab: () => gitlabController.saveCredentials({ instanceUrl: service.url, token: 'token' }),
    linear: () => linearController.saveToken('token'),
  }
  const types = ['gitlab', 'linear'] as const
  const attempts = types.map(type => connect[type]())
  await vi.waitFor(() => expect(service.requests).toHaveLength(2))
  for (const type of types) requests.cancelConnecting(type)
  expect(await Promise.all(attempts)).toMatchObject([{ success: false }, { success: false }])

  const account = { username: 'ada', displayName: 'Ada' }
  answer.resolve({ body: { ...account, data: { viewer: account } } })
  // The late answers arrive before those to these requests.
  expect(await connect.gitlab()).toMatchObject({ success: true })
  expect(await requests.checkConnection('linear')).toMatchObject({ connected: false })
  expect(await connect.linear()).toMatchObject({ success: true })
})

test('an unknown tracker is reported as unknown', async () => {
  const type = 'notes' as IssueProviderType
  const error = 'Unknown provider: notes'
  const capabilities = { requiresProjectPath: false, requiresRepositoryUrl: false }
  expect(await requests.checkConnection(type)).toEqual({ connected: false, error, capabilities })
  expect(await requests.listIssues(type, {})).toEqual({ success: false, error })
  expect(await requests.searchIssues(type, { searchTerm: 'a' })).toEqual({ success: false, error })
})
