import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import type { IssueProviderType } from '#shared/issues.ts'

import { startForgejo, startGitLab } from '../../../../tests/support/hosted-trackers.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { githubIssueProvider } from '../github-issues/index.ts'
import { forgejoController, forgejoIssueProvider, gitlabController } from '../hosted-trackers/index.ts'
import { issueController as requests } from './index.ts'

test('a tracker that never answers delays the others by 8 seconds at most', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-issues-'))
  onTestFinished(freshDatabase())
  vi.stubEnv('TOLVAN_KEY_FILE', join(folder, 'key'))
  vi.stubEnv('PATH', '')
  const [gitlab, forgejo] = await Promise.all([startGitLab(), startForgejo()])
  onTestFinished(async () => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    await Promise.all([gitlab.close(), forgejo.close()])
    rmSync(folder, { recursive: true })
  })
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

test('an unknown tracker is reported as unknown', async () => {
  const type = 'notes' as IssueProviderType
  const error = 'Unknown provider: notes'
  const capabilities = { requiresProjectPath: false, requiresRepositoryUrl: false }
  expect(await requests.checkConnection(type)).toEqual({ connected: false, error, capabilities })
  expect(await requests.listIssues(type, {})).toEqual({ success: false, error })
  expect(await requests.searchIssues(type, { searchTerm: 'a' })).toEqual({ success: false, error })
})
