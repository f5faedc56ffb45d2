import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { startGitHubServer, type GitHubServer } from '../../../../tests/support/github-server.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { events } from '../../core/events/index.ts'
import { GitHubConnectionServiceImpl } from './connection-service.ts'

let folder: string
let github: GitHubServer
let service: GitHubConnectionServiceImpl
let emitted: [name: string, data: unknown][]

beforeEach(async () => {
  const closeDatabase = freshDatabase()
  folder = mkdtempSync(join(tmpdir(), 'tolvan-github-'))
  github = await startGitHubServer()
  // Answers with the token in a file, fails without one, and notes each run.
  writeFileSync(join(folder, 'gh'), `#!/bin/sh\necho "$*" >>${folder}/runs\n. ${folder}/answer\n`)
  chmodSync(join(folder, 'gh'), 0o755)
  const env = { ...github.env, TOLVAN_KEY_FILE: join(folder, 'key'), PATH: `${folder}:${process.env.PATH}` }
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
  emitted = []
  vi.spyOn(events, 'emit').mockImplementation(({ name }, data) => void emitted.push([name, data]))
  service = new GitHubConnectionServiceImpl()
  return async () => {
    await github.close()
    closeDatabase()
    rmSync(folder, { recursive: true })
  }
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

const ghSays = (answer: string) => writeFileSync(join(folder, 'answer'), answer)
const ghRuns = () => (existsSync(join(folder, 'runs')) ? readFileSync(join(folder, 'runs'), 'utf8').trim() : '')

test('the sign-in of gh is taken over, once for all who ask', async () => {
  const token = github.addUser('ada', { name: 'Ada', email: 'ada@example.com' })
  ghSays(`echo ${token}`)
  const statuses = await Promise.all(Array.from({ length: 10 }, () => service.getStatus()))
  for (const status of statuses) {
    expect(status).toMatchObject({ authenticated: true, tokenSource: 'cli', user: { login: 'ada', name: 'Ada' } })
  }
  expect(ghRuns()).toBe('auth token --hostname github.com')
})
