import { join } from 'node:path'

import { beforeEach, describe, expect, test, vi } from 'vitest'

import {
  NARROW_TOKEN,
  startForgejo,
  startGitLab,
  type TrackerServer,
} from '../../../../tests/support/hosted-trackers.ts'
import { startHttpService } from '../../../../tests/support/http-service.ts'
import { enterOwnHome } from '../../../../tests/support/own-home.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { makeProject, open } from '../../../../tests/support/tasks.ts'
import { sqlite } from '../../core/db/index.ts'
import { encryptedAppSecretsStore } from '../../core/secrets/index.ts'
import { forgetRemotes } from '../../workspace/git/index.ts'
import { parseGitRemoteUrl, resolvePreferredRemote } from './git-remote.ts'
import { forgejoIssueProvider, gitlabIssueProvider } from './index.ts'
import { normalizeHostedInstanceUrl } from './instance-url.ts'

test.each([
  ['https://Git.Example.com:8443/code/acme/app.git', 'git.example.com', 'code/acme/app'],
  ['ssh://git@Git.Example.com:2222/acme/app.git/', 'git.example.com', 'acme/app'],
  ['git@Git.Example.com:acme/tools/app.git', 'git.example.com', 'acme/tools/app'],
  ['work:/acme/app', 'work', 'acme/app'],
  ['[::1]:acme/app', '[::1]', 'acme/app'],
  ['C:\\code\\app', undefined],
  ['../app', undefined],
  ['file:///code/app', undefined],
  ['ext::program acme/app', undefined],
])('the remote %s is on %s', (address, host, slug?: string) => {
  expect(parseGitRemoteUrl(address)).toEqual(host && expect.objectContaining({ host, slug }))
})

test.each([
  [' HTTPS://Git.Example.com:443/code/// ', 'https://git.example.com/code'],
  ['http://ada:secret@localhost:3000/', 'http://localhost:3000'],
  ['  ', undefined],
  ['git.example.com', undefined],
  ['ftp://git.example.com', undefined],
  ['https://git.example.com/?a=1', undefined],
  ['https://git.example.com/#a', undefined],
])('the instance %j becomes %s', (text, address) => {
  expect(normalizeHostedInstanceUrl(text)).toBe(address)
})

test('"origin" is used if the chosen remote has no usable address', () => {
  const [origin, mirror, folder] = ['git@a.example:acme/app', 'git@b.example:acme/app', '../app'].map((url, i) => ({
    name: ['origin', 'mirror', 'folder'][i]!,
    url,
  }))
  const resolve = (remotes: (typeof origin)[], name: string) =>
    resolvePreferredRemote(remotes as { name: string; url: string }[], name).host
  expect(resolve([origin, mirror], 'mirror')).toBe('b.example')
  expect(resolve([origin, folder], 'folder')).toBe('a.example')
  expect(() => resolve([{ name: 'origin', url: '../app' }], 'origin')).toThrow(
    'Unable to parse git remote URL from origin.',
  )
})

const CASES = [
  { tracker: gitlabIssueProvider, start: startGitLab, name: 'GitLab', slug: 'acme/tools/app', project: 'App' },
  { tracker: forgejoIssueProvider, start: startForgejo, name: 'Forgejo', slug: 'acme/app', project: 'app' },
]

describe.each(CASES)('$name', ({ tracker, start, name, slug, project }) => {
  let root: string
  let server: TrackerServer
  let options: { projectId: string; projectPath: string }
  let repository: TestRepository

  beforeEach(async () => {
    const home = enterOwnHome()
    root = home.root
    vi.stubEnv('TOLVAN_KEY_FILE', join(root, 'key'))
    server = await start()
    const { id, path } = makeProject(root, 'app')
    options = { projectId: id, projectPath: path }
    repository = new TestRepository(path)
    repository.git('remote', 'add', 'origin', `${server.instanceUrl}/${slug}.git`)
    await open({ id, path, name: 'app', type: 'local', baseRef: 'main' } as never)
    return async () => {
      await server.close()
      await home.leave()
    }
  })

  const connect = (changes = {}) =>
    tracker.saveCredentials({ instanceUrl: `${server.instanceUrl}/`, token: ` ${server.token} `, ...changes })

  test('is connected once, lists and searches the issues of the project’s repository, and is forgotten', async () => {
    const { capabilities } = tracker
    const unknown = { success: false, error: `${name} is not configured. Connect ${name} in settings.` }
    expect([await tracker.checkConnection(), await tracker.listIssues(options)]).toEqual([
      { connected: false, capabilities },
      unknown,
    ])
    const displayName = name === 'GitLab' ? 'Ada Lovelace' : 'ada'
    expect(await connect()).toEqual({ success: true, username: 'ada', displayName })
    expect(await tracker.checkConnection()).toEqual({ connected: true, displayName, capabilities })

    const first = {
      provider: tracker.type,
      identifier: '#1',
      title: 'Issue 1',
      url: expect.stringContaining('/issues/1'),
      description: 'It breaks',
      status: expect.stringContaining('open'),
      assignees: [displayName],
      project,
      updatedAt: expect.stringContaining('2026-01-01T'),
      fetchedAt: expect.any(String),
    }
    const listed = await tracker.listIssues(options)
    expect(listed).toMatchObject({ issues: [{ identifier: '#2' }, first] })
    expect(await tracker.searchIssues({ ...options, searchTerm: ' breaks ' })).toEqual({
      success: true,
      issues: [first],
    })
    if (name === 'GitLab') {
      const page = 'https://gitlab.example/acme/tools/app/-/issues'
      const found = async (searchTerm: string) => {
        const result = await tracker.searchIssues({ ...options, searchTerm })
        return result.success && result.issues.map(({ identifier }) => identifier)
      }
      // The search itself finds "1" in titles, and number 3 is closed.
      const terms = ['#2', '1', `${page}/2#note_7`, '#3', '#4', 'https://gitlab.example/acme/other/-/issues/2']
      expect(await Promise.all(terms.map(found))).toEqual([['#2'], ['#1'], ['#2'], [], [], []])
    }
    // An SSH address does not include the path of the instance.
    repository.git('remote', 'set-url', 'origin', `ssh://git@127.0.0.1:2222/${slug}.git`)
    forgetRemotes()
    expect(await tracker.listIssues({ ...options, limit: 1 })).toMatchObject({ issues: [{ identifier: '#2' }] })

    // The repository was renamed after it was cloned.
    repository.git('remote', 'set-url', 'origin', `${server.instanceUrl}/acme/old-app.git`)
    forgetRemotes()
    expect(await tracker.searchIssues({ ...options, searchTerm: 'breaks' })).toMatchObject({
      issues: [{ identifier: '#1' }],
    })

    expect(tracker.clearCredentials()).toEqual({ success: true })
    expect(await tracker.listIssues(options)).toEqual(unknown)
  })

  test('says what a person can do about each error, and sends no useless requests', async () => {
    expect(await connect({ instanceUrl: 'git.example.com' })).toMatchObject({
      error: `A valid ${name} instance URL is required.`,
    })
    expect(await connect({ token: '  ' })).toMatchObject({ error: `A ${name} API token is required.` })
    expect(await connect({ token: '' })).toMatchObject({ error: 'Instance URL and API token are required.' })
    expect(await tracker.listIssues({ projectPath: ' ' })).toMatchObject({ error: 'Project path is required.' })
    expect(await tracker.searchIssues({ ...options, searchTerm: '  ' })).toEqual({ success: true, issues: [] })
    expect(server.requests).toEqual([])

    await connect()
    const refused = { error: `${name} authentication failed. Check your token permissions.` }
    expect(await connect({ token: 'mistyped' })).toMatchObject(refused)
    expect(await tracker.checkConnection()).toMatchObject({ connected: true })
    await connect({ token: NARROW_TOKEN })
    const missing = { error: expect.stringContaining('[read:issue]') }
    expect(await tracker.listIssues(options)).toMatchObject(name === 'Forgejo' ? missing : refused)
    await connect()
    repository.git('remote', 'set-url', 'origin', 'git@elsewhere.example:acme/app.git')
    forgetRemotes()
    expect(await tracker.listIssues(options)).toMatchObject({
      error: `Git remote host "elsewhere.example" does not match configured ${name} instance "127.0.0.1".`,
    })
    repository.git('remote', 'set-url', 'origin', `${server.instanceUrl}/acme/unknown`)
    forgetRemotes()
    expect(await tracker.listIssues(options)).toMatchObject({ error: expect.stringContaining('not found') })
    await server.close()
    expect(await tracker.listIssues(options)).toMatchObject({
      error: `Unable to reach ${name} instance. Check your URL and network connection.`,
    })
  })

  test('sends the token to no other server, and stores it together with its address', async () => {
    const stranger = await startHttpService()
    const userPath = `${new URL(server.instanceUrl).pathname}/api/${name === 'GitLab' ? 'v4' : 'v1'}/user`
    server.answer(userPath, () => ({ status: 302, headers: { Location: `${stranger.url}/user` } }))
    expect(await connect()).toMatchObject({ error: expect.stringContaining(`sends requests on to ${stranger.url}`) })
    expect(stranger.requests).toEqual([])
    await stranger.close()

    server.answer(userPath, () => ({ body: { username: 'ada' } }))
    const store = vi.spyOn(encryptedAppSecretsStore, 'setEncryptedSecret')
    store.mockImplementation(() => {
      throw new Error('disk full')
    })
    expect(await connect()).toEqual({ success: false, error: 'disk full' })
    expect(await tracker.checkConnection()).toMatchObject({ connected: false })

    store.mockRestore()
    await connect()
    sqlite().exec(`CREATE TEMP TRIGGER full BEFORE DELETE ON main.kv BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
    expect(tracker.clearCredentials()).toEqual({ success: false, error: 'disk full' })
    expect(await tracker.checkConnection()).toMatchObject({ connected: true })
  })
})
