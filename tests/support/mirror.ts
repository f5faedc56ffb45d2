import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { vi } from 'vitest'

import type { PrSyncProgress } from '#shared/events.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { freshDatabase } from '../../src/main/core/db/testing.ts'
import { events } from '../../src/main/core/events/index.ts'
import { githubConnectionService } from '../../src/main/integrations/github/index.ts'
import { prSyncScheduler } from '../../src/main/integrations/pull-requests/index.ts'
import { servePullRequests } from './github-pull-requests.ts'
import { type GitHubServer, startGitHubServer } from './github-server.ts'

export type Mirror = Awaited<ReturnType<typeof openMirror>>

/** Creates an empty database, connected to a GitHub test server with the repository acme/app. */
export async function openMirror() {
  const closeDatabase = freshDatabase()
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-mirror-'))
  const github: GitHubServer = await startGitHubServer()
  for (const [name, value] of Object.entries({ ...github.env, TOLVAN_KEY_FILE: join(folder, 'key') })) {
    vi.stubEnv(name, value)
  }
  await githubConnectionService.storeToken(github.addUser('ada'))

  const progress: string[] = []
  const updated: PullRequest[] = []
  vi.spyOn(events, 'emit').mockImplementation(({ name }, data) => {
    if (name === 'pr:updated') updated.push(...(data as { prs: PullRequest[] }).prs)
    if (name !== 'pr:sync-progress') return
    const { kind, status, synced, total, error } = data as PrSyncProgress
    const figures = [synced, total].filter(figure => figure !== undefined).join('/')
    progress.push(status === 'running' ? figures : [kind, status, error ?? figures].join(' ').trim())
  })
  return {
    github,
    app: servePullRequests(github, 'acme/app'),
    /** The pull requests that were sent to the window. */
    updated,
    /** Waits for the end of a sync and returns its progress events: "25/60" while it ran, then how it ended. */
    async told(): Promise<string[]> {
      await vi.waitFor(() => {
        if (!/^[a-z]/.test(progress.at(-1) ?? '')) throw new Error(`The sync goes on: ${progress.join(', ')}`)
      })
      return progress.splice(0)
    },
    /** How often the query with this name was sent. */
    asked: (query: string) =>
      github.requests.filter(({ body }) => (body as { query?: string })?.query?.includes(`query ${query}(`)).length,

    async close() {
      prSyncScheduler.dispose()
      await github.close()
      closeDatabase()
      rmSync(folder, { recursive: true })
      vi.unstubAllEnvs()
      vi.restoreAllMocks()
    },
  }
}
