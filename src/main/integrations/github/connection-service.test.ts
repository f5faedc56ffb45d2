import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'

import type { GitHubDeviceCode } from '#shared/github.ts'

import { createBrowser, locationOf } from '../../../../tests/support/cookie-browser.ts'
import { startGitHubServer, type GitHubServer } from '../../../../tests/support/github-server.ts'
import { startHttpService, type ServiceReply } from '../../../../tests/support/http-service.ts'
import { expectLogged } from '../../../../tests/support/logs.ts'
import { PATIENCE_MS } from '../../../../tests/support/wait-for.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { events } from '../../core/events/index.ts'
import { encryptedAppSecretsStore } from '../../core/secrets/index.ts'
import { shell } from '../../core/shell/index.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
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
const ghRuns = () =>
  existsSync(join(folder, 'runs')) ? readFileSync(join(folder, 'runs'), 'utf8').split('\n').length - 1 : 0
/** A new service, as after a restart: nothing is cached. */
const restarted = () => new GitHubConnectionServiceImpl()

test('the token of gh is used, and read only once for all who ask', async () => {
  const token = github.addUser('ada', { name: 'Ada', email: 'ada@example.com' })
  ghSays(`echo ${token}`)
  const statuses = await Promise.all(Array.from({ length: 10 }, () => service.getStatus()))
  for (const status of statuses) {
    expect(status).toMatchObject({ authenticated: true, tokenSource: 'cli', user: { login: 'ada', name: 'Ada' } })
  }
  expect(readFileSync(join(folder, 'runs'), 'utf8')).toBe('auth token --hostname github.com\n')
  const client = await service.getClient()
  expect(await service.getClient()).toBe(client)

  // What a sign-in to another service gets from GitHub.
  const headers = { 'X-OAuth-Scopes': 'read:user, user:email' }
  github.disturb('GET /user', { headers, body: { id: 1, login: 'ada' } }, { status: 502 })
  expect(await service.getStatus()).toMatchObject({ user: { login: 'ada' }, isRefused: true })
  expect(await service.getStatus()).toEqual({ authenticated: true, user: null, tokenSource: 'cli' })
  github.revoke(token)
  expect(await service.getStatus()).toEqual({ authenticated: true, user: null, tokenSource: 'cli', isRefused: true })
  await expect(client.rest.users.getAuthenticated()).rejects.toThrow()
  service.logout()
  expect(restarted().login).toBe('ada')
  expect(emitted).toEqual([['github:token-refused', undefined]])
})

test('a token of gh follows gh, and a sign-in of the person’s own stays', async () => {
  ghSays('echo first')
  expect(await service.getToken()).toBe('first')
  ghSays('echo second')
  expect(await service.getToken()).toBe('first')
  expect(await restarted().getToken()).toBe('second')
  // A locked keyring can delay `gh`, which does not mean that the person has signed out.
  ghSays('exec sleep 60')
  const patience = vi.spyOn(LocalExecutionContext.prototype, 'exec')
  patience.mockImplementationOnce((command, args, options) =>
    new LocalExecutionContext().exec(command, args, {
      ...options,
      timeout: Math.min(options?.timeout ?? Infinity, 100),
    }),
  )
  expect(await restarted().getToken()).toBe('second')
  expect(patience.mock.calls[0]?.[2]?.timeout).toBeLessThanOrEqual(5000)
  ghSays('exit 1')
  expect(await restarted().getStatus()).toEqual({ authenticated: false, user: null, tokenSource: null })

  ghSays('echo third')
  await service.storeToken('own')
  const runs = ghRuns()
  expect(await service.resolveTokenRecord()).toEqual({ token: 'own', source: 'secure_storage' })
  expect(await restarted().getToken()).toBe('own')
  expect(ghRuns()).toBe(runs)
  service.logout()
  expect(await service.resolveTokenRecord()).toEqual({ token: 'third', source: 'cli' })
})

test('a token that was looked up before a sign-in or a logout is discarded after it', async () => {
  const slowly = (token: string) => {
    ghSays(`while [ ! -e ${folder}/go ]; do sleep 0.01; done; echo ${token}`)
    const runs = ghRuns()
    const answer = service.getToken()
    return { answer, started: vi.waitUntil(() => ghRuns() > runs, PATIENCE_MS) }
  }
  const go = () => writeFileSync(join(folder, 'go'), '')

  const early = slowly('of gh')
  await early.started
  await service.storeToken('own')
  expect(await service.getToken()).toBe('own')
  go()
  await early.answer
  expect([await service.getToken(), await restarted().getToken()]).toEqual(['own', 'own'])

  service.logout()
  rmSync(join(folder, 'go'))
  const late = slowly('of gh')
  await late.started
  service.logout()
  ghSays('exit 1')
  go()
  await late.answer
  expect([await service.getToken(), await restarted().getToken()]).toEqual([null, null])
})

test('a token that cannot be read now is neither replaced nor forgotten', async () => {
  await service.storeToken('own')
  ghSays('echo other')
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const locked = vi.spyOn(encryptedAppSecretsStore, 'getSecret').mockRejectedValue(new Error('The keyring is locked'))
  const later = restarted()
  expect(await later.getStatus()).toEqual({ authenticated: false, user: null, tokenSource: null })
  expect(warn).toHaveBeenCalledWith('Failed to read the GitHub token:', 'The keyring is locked')
  locked.mockRestore()
  expect(await later.getToken()).toBe('own')
})

describe('the sign-in by a code', () => {
  const codeShown = async () => {
    const [, code] = await vi.waitUntil(() => emitted.find(([name]) => name === 'github:auth:device-code'), PATIENCE_MS)
    return code as GitHubDeviceCode
  }

  test('waits until the person has agreed, whatever the network does meanwhile', async () => {
    const token = github.addUser('ada')
    github.disturb('POST /login/oauth/access_token', 'as usual', 'cut', { status: 502 })
    const answer = service.startDeviceFlowAuth()
    const code = await codeShown()
    expect(code).toMatchObject({ verificationUri: `${github.url}/login/device`, expiresIn: 900 })
    const questions = () => github.requests.filter(({ path }) => path === '/login/oauth/access_token')
    await vi.waitUntil(() => questions().length > 4, PATIENCE_MS)
    github.answerSignIn(code.userCode, { access_token: token })
    expect(await answer).toEqual({ success: true })
    expect(github.requests[0]?.body).toEqual({
      client_id: github.env.TOLVAN_GITHUB_CLIENT_ID,
      scope: 'repo read:user read:org workflow',
    })
    expect(emitted.at(-1)).toMatchObject(['github:auth:success', { user: { login: 'ada' } }])
    expect(JSON.stringify(emitted)).not.toContain(token)
    expect(await service.resolveTokenRecord()).toEqual({ token, source: 'secure_storage' })
  })

  test('ends when the person cancels, starts again or refuses', async () => {
    ghSays('exit 1')
    const first = service.startDeviceFlowAuth()
    const { userCode } = await codeShown()
    emitted = []
    const second = service.startDeviceFlowAuth()
    const cancelled = { success: false, error: 'Auth cancelled' }
    expect(await first).toEqual(cancelled)
    await codeShown()
    service.cancelAuth()
    expect(await second).toEqual(cancelled)
    expect(emitted.map(([name]) => name)).toEqual(['github:auth:device-code', 'github:auth:cancelled'])
    github.answerSignIn(userCode, { access_token: github.addUser('ada') })
    expect(await service.getToken()).toBeNull()
    service.cancelAuth()

    emitted = []
    const third = service.startDeviceFlowAuth()
    const message = 'The authorization request was denied.'
    github.answerSignIn((await codeShown()).userCode, { error: 'access_denied', error_description: message })
    expect(await third).toEqual({ success: false, error: message })
    expect(emitted.at(-1)).toEqual(['github:auth:error', { error: 'device_flow_error', message }])
  })

  test('can be cancelled until GitHub has said who the person is', async () => {
    ghSays('exit 1')
    const answer = Promise.withResolvers<'as usual'>()
    github.disturb('GET /user', answer.promise)
    const signIn = service.startDeviceFlowAuth()
    github.answerSignIn((await codeShown()).userCode, { access_token: github.addUser('ada') })
    await github.request(({ path }) => path === '/user')
    service.cancelAuth()
    answer.resolve('as usual')
    expect(await signIn).toEqual({ success: false, error: 'Auth cancelled' })
    expect(await service.getToken()).toBeNull()
  })

  test('does not begin where GitHub refuses it', async () => {
    const error_description = 'Device Flow must be explicitly enabled for this App'
    github.disturb('POST /login/device/code', { body: { error: 'device_flow_disabled', error_description } })
    expect(await service.startDeviceFlowAuth()).toEqual({ success: false, error: error_description })
    expect(emitted.map(([name]) => name)).toEqual(['github:auth:error'])
  })

  test('needs a client id, and suggests gh without one', async () => {
    vi.stubEnv('TOLVAN_GITHUB_CLIENT_ID', '')
    ghSays('exit 1')
    expect(await service.startDeviceFlowAuth()).toMatchObject({ error: expect.stringMatching(/gh auth login.*https:/) })
    ghSays(`echo ${github.addUser('ada')}`)
    expect(await service.startDeviceFlowAuth()).toEqual({ success: true })
    expect(emitted.at(-1)).toMatchObject(['github:auth:success', { user: { login: 'ada' } }])
  })

  test('replaces a token whose encryption key is lost', async () => {
    expectLogged(/Failed to read the GitHub token/)
    vi.stubEnv('TOLVAN_GITHUB_CLIENT_ID', '')
    encryptedAppSecretsStore.setEncryptedSecret('tolvan-github-token', Buffer.alloc(50).toString('base64'))
    const token = github.addUser('ada')
    ghSays(`echo ${token}`)
    expect(await service.getToken()).toBeNull()
    expect(await service.startDeviceFlowAuth()).toEqual({ success: true })
    expect(await restarted().resolveTokenRecord()).toEqual({ token, source: 'cli' })
  })
})

describe('the sign-in on a page', () => {
  /** The service with the page. Its person agrees at once. */
  async function startPages(answer: () => ServiceReply | Promise<ServiceReply>) {
    const pages = await startHttpService()
    onTestFinished(pages.close)
    pages.answer('/auth/github/exchange', answer)
    vi.spyOn(shell, 'openExternal').mockImplementation(async address => {
      const visit = createBrowser()
      const { searchParams, pathname } = new URL(locationOf(await visit(address)))
      expect(pathname).toBe('/auth/github')
      await visit(`${searchParams.get('redirect_uri')}?code=c1&state=${searchParams.get('state')}`)
    })
    return pages
  }

  const signInOn = (url: string, isOffered = async () => true) => service.startOAuthFlow(url, isOffered)

  test('stores the token that the page hands out', async () => {
    const token = github.addUser('ada')
    let accessToken = ''
    const pages = await startPages(() => ({ body: { accessToken } }))
    expectLogged(/GitHub OAuth flow failed: No access token in response/)
    expect(await signInOn(pages.url)).toEqual({ success: false, error: 'No access token in response' })
    accessToken = token
    expect(await signInOn(pages.url)).toMatchObject({ success: true, user: { login: 'ada' } })
    expect(await restarted().resolveTokenRecord()).toEqual({ token, source: 'secure_storage' })
  })

  test('stores nothing after a cancel', async () => {
    ghSays('exit 1')
    const exchange = Promise.withResolvers<ServiceReply>()
    const pages = await startPages(() => exchange.promise)
    const answer = signInOn(pages.url)
    await pages.request(({ path }) => path === '/auth/github/exchange')
    service.cancelAuth()
    exchange.resolve({ body: { accessToken: github.addUser('ada') } })
    expect(await answer).toEqual({ success: false, error: 'Auth cancelled' })
    expect(await restarted().getToken()).toBeNull()
  })

  test('is not opened after a cancel', async () => {
    const pages = await startPages(() => ({}))
    const offer = Promise.withResolvers<boolean>()
    const answer = signInOn(pages.url, () => offer.promise)
    service.cancelAuth()
    offer.resolve(true)
    expect(await answer).toEqual({ success: false, error: 'Auth cancelled' })
    expect(shell.openExternal).not.toHaveBeenCalled()
  })
})
