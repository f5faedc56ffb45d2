/*
 * Drives the GitHub controller through its own requests, and checks the answers together with what
 * is left on disk, on the server and in the log. Before each test `beforeEach` makes a home
 * folder, starts a GitHub server and signs in "ada", and the function it returns undoes this.
 * Tests arrange the server's side through `github`, where `disturb` spoils the answer to one
 * route. Where the machine matters, the same steps run once without a connection and once over
 * SSH.
 */
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import { startGitHubServer, type GitHubServer } from '../../../../tests/support/github-server.ts'
import { startHttpService } from '../../../../tests/support/http-service.ts'
import { expectLogged } from '../../../../tests/support/logs.ts'
import { enterOwnHome } from '../../../../tests/support/own-home.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { startSshd } from '../../../../tests/support/sshd.ts'
import { saveConnection } from '../../../../tests/support/tasks.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { setGitHubTokenLookup } from '../../workspace/workspaces/index.ts'
import { githubConnectionService, githubController as requests } from './index.ts'

/**
 * Assigned again before each test. `logged` is a function because it has to read the calls when a
 * test asks, not at set-up.
 */
let github: GitHubServer
let root: string
let token: string
let logged: () => string

beforeEach(async () => {
  const home = enterOwnHome()
  root = home.root
  github = await startGitHubServer({ folder: root })
  for (const [name, value] of Object.entries(github.env)) vi.stubEnv(name, value)
  vi.stubEnv('TOLVAN_KEY_FILE', join(root, 'key'))
  const errors = vi.spyOn(console, 'error').mockReturnValue()
  logged = () => JSON.stringify(errors.mock.calls)
  token = github.addUser('ada')
  // This lookup belongs to the workspaces module and outlives a test, so the clean-up puts back
  // one that finds no token.
  setGitHubTokenLookup(() => githubConnectionService.getToken())
  expect(await requests.storeToken(token)).toEqual({ success: true })
  // Vitest calls the returned function after the test. Signing out comes first, while the server
  // and the home folder still exist.
  return async () => {
    await requests.logout()
    setGitHubTokenLookup(async () => null)
    await github.close()
    await home.leave()
  }
})

test('repositories are listed, created for the person or an organisation, and deleted', async () => {
  github.organisations.push('acme')
  expect(await requests.getOwners()).toEqual({
    success: true,
    owners: [
      { login: 'ada', type: 'User' },
      { login: 'acme', type: 'Organization' },
    ],
  })
  // Adds 39 organisations to "acme", which makes 40, and 41 owners with "ada". That is more than
  // the 30 entries GitHub puts on a page unless asked for more.
  for (let number = 2; number <= 40; number++) github.organisations.push(`group-${number}`)
  expect(await requests.getOwners()).toMatchObject({ owners: { length: 41 } })
  // A refused list of organisations must not fail the whole request: the person's own account is
  // still offered.
  github.disturb('GET /user/orgs', { status: 403, body: { message: 'Resource not accessible' } })
  expect(await requests.getOwners()).toEqual({ success: true, owners: [{ login: 'ada', type: 'User' }] })

  const create = (owner: string, details = {}) => requests.createRepository({ name: 'app', owner, ...details })
  expect(await create('ada', { visibility: 'private', description: 'Mine' })).toEqual({
    success: true,
    repoUrl: 'https://github.com/ada/app',
    nameWithOwner: 'ada/app',
    defaultBranch: 'main',
  })
  // The same name is free under another owner. `isPrivate` outranks `visibility`, so this
  // repository becomes public, as the list below shows.
  expect(await create('acme', { isPrivate: false, visibility: 'private' })).toMatchObject({ nameWithOwner: 'acme/app' })
  expect(await create('ada')).toEqual({ success: false, error: 'Repository ada/app already exists' })
  // The name is compared exactly, so "Ada" is not the person's own account.
  expect(await create('Ada')).toMatchObject({ error: 'Not Found' })
  expect(await requests.getRepositories()).toMatchObject([
    { nameWithOwner: 'ada/app', description: 'Mine', isPrivate: true, cloneUrl: 'https://github.com/ada/app.git' },
    { nameWithOwner: 'acme/app', description: null, isPrivate: false },
  ])

  // A taken name is still a valid one, so `valid` and `exists` are both true and the reason is in
  // `error`.
  expect(await requests.validateRepoName('app', 'ada')).toEqual({
    success: true,
    valid: true,
    exists: true,
    error: 'Repository ada/app already exists',
  })
  expect(await requests.deleteRepository('ada', 'app')).toEqual({ success: true })
  expect(await requests.validateRepoName('app', 'ada')).toEqual({ success: true, valid: true, exists: false })
  // Only status 404 means that a repository does not exist. A 403 has to come back as a failure,
  // not as `exists: false`.
  github.disturb('GET /repos/ada/app', { status: 403, body: { message: 'Blocked' } })
  expect(await requests.checkRepositoryExists('ada', 'app')).toEqual({ success: false, error: 'Blocked' })
  expect(logged()).toContain('Blocked')
  // The failed request carried the token in a header, and neither may reach the log.
  expect(logged()).not.toMatch(new RegExp(`authorization|${token}`, 'i'))
})

test('a repository counts as created although the answer got lost, but never one that was there before', async () => {
  const create = (name: string) => requests.createRepository({ name, owner: 'ada' })
  // The repository gets created but the answer is lost, so success has to come from looking it up
  // afterwards.
  github.disturb('POST /user/repos', { doneBefore: 'cut' }, 'cut')
  expect(await create('app')).toMatchObject({ success: true, nameWithOwner: 'ada/app' })
  // Here the look-up finds a repository too, but one that this request did not create, so the
  // failure must stand.
  github.addRepository('ada', 'older')
  expect(await create('older')).toMatchObject({ error: expect.stringContaining('has not done this so far') })
  // After a lost answer to a deletion, it is the absence of the repository that counts as success.
  github.disturb('DELETE /repos/ada/app', { doneBefore: 'cut' })
  expect(await requests.deleteRepository('ada', 'app')).toEqual({ success: true })
})

// `findNameFault` reports the first rule that a name breaks, so the order of its checks shows
// here. "..." also starts with a dot but is reported as all dots, and 101 letters are one over the
// limit.
test.each([
  ['', 'required'],
  ['a'.repeat(101), '100 characters'],
  ['my repo', 'only contain'],
  ['...', 'entirely of dots'],
  ['.git', 'start or end'],
  ['CON', '"CON" is a reserved name'],
])('the name "%s" is refused without a question to GitHub', async (name, reason) => {
  // Signing in may already have caused requests, so the count is compared with the one from before
  // and not with zero.
  const asked = github.requests.length
  expect(await requests.validateRepoName(name, 'ada')).toMatchObject({
    valid: false,
    error: expect.stringContaining(reason),
  })
  expect(github.requests).toHaveLength(asked)
})

test('a new project is a repository on GitHub and its clone, or neither', async () => {
  const request = { name: 'app', owner: 'ada', isPrivate: true, description: 'Counts things' }
  const projectPath = join(root, 'home/tolvan/repositories/app')
  expect(await requests.createNewProject(request)).toEqual({
    success: true,
    projectPath,
    repoUrl: 'https://github.com/ada/app',
    nameWithOwner: 'ada/app',
    defaultBranch: 'main',
    githubRepoCreated: true,
  })
  // The single status line means that nothing is uncommitted and that `main` follows `origin/main`
  // without being ahead. Together with the equal heads this proves that the first commit was
  // pushed.
  const clone = new TestRepository(projectPath)
  expect(readFileSync(join(projectPath, 'README.md'), 'utf8')).toBe('# app\n\nCounts things\n')
  expect(clone.git('status', '-sb')).toBe('## main...origin/main')
  expect(new TestRepository(join(root, 'github/ada/app.git')).head).toBe(clone.head)

  const repoUrl = 'https://github.com/ada/taken'
  // A folder with something in it makes git refuse the clone, after the repository on GitHub has
  // already been created.
  mkdirSync(join(root, 'home/tolvan/repositories/taken/docs'), { recursive: true })
  expect(await requests.createNewProject({ ...request, name: 'taken' })).toEqual({
    success: false,
    error: expect.stringContaining('already exists and is not an empty directory'),
    repoUrl,
    githubRepoCreated: true,
  })
  // Joined to the projects folder this name would lead out of it. It is refused before anything is
  // created, hence `githubRepoCreated: false`.
  expect(await requests.createNewProject({ ...request, name: '../escaped' })).toMatchObject({
    success: false,
    githubRepoCreated: false,
  })
  // "taken" was created and then deleted again, although its answer says `githubRepoCreated:
  // true`.
  expect([...github.repositories.keys()]).toEqual(['ada/app'])
})

test('a repository is cloned and gets its first commit, on any branch, here and on a host', async () => {
  const sshd = await startSshd({ env: github.env })
  try {
    for (const connectionId of [undefined, saveConnection(sshd)]) {
      const name = connectionId ? 'there' : 'here'
      // A default branch other than "main" shows that the push takes the name of the current
      // branch and not a fixed one.
      const { clone_url } = github.addRepository('ada', name, { default_branch: 'trunk' })
      const targetPath = join(root, 'clones', name)
      expect(await requests.cloneRepository(clone_url, targetPath, connectionId)).toEqual({ success: true })
      const remote = new TestRepository(join(root, `github/ada/${name}.git`))
      expectLogged(/Failed to push the first commit/)
      // The hook makes the remote refuse the push, which leaves a commit that exists only in the
      // clone.
      remote.hook('pre-receive', 'exit 1')
      expect(await requests.initializeProject({ targetPath, name, connectionId })).toMatchObject({ success: false })
      remote.hook('pre-receive', 'exit 0')
      // The second try finds README.md unchanged against that commit, so it skips the commit and
      // only pushes. The log of `trunk` below therefore has one entry, not two.
      expect(await requests.initializeProject({ targetPath, name, connectionId })).toEqual({ success: true })
      expect(readFileSync(join(targetPath, 'README.md'), 'utf8')).toBe(`# ${name}\n`)
      expect(remote.git('log', '--format=%s', 'trunk')).toBe('Initial commit')
      expect(await requests.initializeProject({ targetPath: `${targetPath}2`, name, connectionId })).toEqual({
        success: false,
        error: 'Local path does not exist',
      })
    }
    const unknown = await requests.cloneRepository('https://github.com/ada/here', join(root, 'x/y'), 'no such host')
    expect(unknown).toMatchObject({ error: expect.stringContaining('no such host') })
    // Written as a template because `join` would resolve the `..` and hide it from the check.
    const astray = await requests.cloneRepository('https://github.com/ada/here', `${root}/clones/../astray`)
    expect(astray).toMatchObject({ error: expect.stringContaining('can not have the path') })
  } finally {
    await sshConnectionManager.disconnectAll()
    await sshd.close()
  }
})

test('an address is never an option of git, and its password is never shown', async () => {
  // Git would take this for an option and run `touch` if the address did not come after `--`. The
  // missing file `ran` shows that it did not.
  const program = `--upload-pack=touch ${root}/ran`
  expect(await requests.cloneRepository(program, join(root, 'a'))).toMatchObject({ success: false })
  expect(existsSync(join(root, 'ran'))).toBe(false)
  // The message should still name the repository, so it is not enough to drop the address
  // altogether. The log is searched for the password as well.
  const address = `${github.url.replace('//', '//ada:secret@')}/nothing.git`
  const failed = await requests.cloneRepository(address, join(root, 'b'))
  expect(failed).toMatchObject({ success: false, error: expect.stringContaining('nothing.git') })
  expect(JSON.stringify(failed) + logged()).not.toContain('secret')
})

test('who may not read a repository is told so, and not only that git could not ask', async () => {
  // Answers 401 to whatever git asks. The message must begin with the plain reason on a line of
  // its own, before any further text.
  const service = await startHttpService(() => ({ status: 401, headers: { 'WWW-Authenticate': 'Basic' } }))
  const refused = await requests.cloneRepository(`${service.url}/private.git`, join(root, 'private'))
  expect(refused).toMatchObject({ success: false, error: expect.stringMatching(/^Access was denied\.\n/) })
  await service.close()
})

test('a cancelled clone ends git and leaves nothing behind, here and on a host', async () => {
  const sshd = await startSshd({ env: github.env })
  // Accepts the connection and never answers.
  const silent = createServer().listen(0, '127.0.0.1')
  await once(silent, 'listening')
  const address = `git://127.0.0.1:${(silent.address() as AddressInfo).port}/app`
  try {
    for (const connectionId of [undefined, saveConnection(sshd)]) {
      // Listens before the clone starts, so that the connection can not be missed. Once it
      // arrives, git is known to be running and waiting.
      const connected = once(silent, 'connection') as Promise<[Socket]>
      const targetPath = join(root, 'cancelled', connectionId ? 'there' : 'here')
      const cloning = requests.cloneRepository(address, targetPath, connectionId)
      const [socket] = await connected
      // Without `resume` nobody would read the socket, and its end might go unnoticed. The wait
      // begins before the cancelling for the same reason as above.
      const ended = once(socket.resume(), 'close')
      // The first clone still holds its entry for this machine and folder, so a second one is
      // turned away without disturbing it.
      expect(await requests.cloneRepository(address, targetPath, connectionId)).toMatchObject({
        error: expect.stringContaining('already being cloned'),
      })
      requests.cancelClone(targetPath, connectionId)
      expect(await cloning).toEqual({ success: false, error: 'The clone was cancelled' })
      // The closed connection shows that git itself has ended, on the host too, and not just the
      // promise. Its folder may vanish a moment later, hence the repeated check.
      await ended
      await vi.waitFor(() => expect(existsSync(targetPath)).toBe(false))
    }
  } finally {
    silent.close()
    await sshConnectionManager.disconnectAll()
    await sshd.close()
  }
})
