/*
 * Runs the SSH controller against local SSH servers, with a fresh database before each test and
 * secrets kept in memory. One server with key login is shared by the tests, and fake programs such
 * as node and curl are put into its home folder. Tests that need a password login or a silent host
 * start their own server. The manager and the controller share one credential store, so a secret
 * saved through the controller is the one used for connecting.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { join } from 'node:path'

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'

import type { SshConnectionConfig } from '#shared/ssh.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { startPasswordSshd } from '../../../../tests/support/password-sshd.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { db, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { SshConnectionManager } from './connection-manager.ts'
import { createSshController } from './controller.ts'
import { installNode } from './host-preparation.ts'
import { connectTestHost, memoryCredentials } from './testing.ts'

let sshd: Sshd
let config: SshConnectionConfig
const credentials = memoryCredentials()
const manager = new SshConnectionManager(credentials, () => {})
const ssh = createSshController(manager, credentials)

beforeAll(async () => {
  sshd = await startSshd()
  vi.stubEnv('HOME', sshd.home)
  const { host, port, username, keyFile } = sshd
  config = { name: 'Box', host, port, username, authType: 'key', privateKeyPath: keyFile, useAgent: false }
  mkdirSync(join(sshd.home, 'bin'))
  // The greeting contains something like a version: if login output reached the version check,
  // node would be reported as 99.1.2 and ok. The PATH change lets programs from `install` be found
  // before those of the system.
  writeFileSync(join(sshd.home, '.bash_profile'), 'echo Welcome to 99.1.2; PATH=~/bin:$PATH')
})
afterAll(async () => {
  // Comes before the server is closed, because the shared manager outlives the single tests and
  // may still hold open connections, such as the one of the folder test.
  await manager.disconnectAll()
  vi.unstubAllEnvs()
  await sshd.close()
})
beforeEach(freshDatabase)

/** Puts a program of that name onto the host. */
const install = (name: string, script: string) =>
  writeFileSync(join(sshd.home, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })

test('connections are saved, listed and changed, and their secrets never shown', async () => {
  const saved = await ssh.saveConnection({ ...config, id: '', password: 'secret', passphrase: '' })
  const { id } = saved
  expect(ssh.getConnections()).toEqual([{ ...config, id }])
  expect(JSON.stringify([saved, ssh.getConnections()])).not.toContain('secret')
  expect(await credentials.getPassword(id)).toBe('secret')
  expect(await credentials.getPassphrase(id)).toBeUndefined()

  await ssh.saveConnection({ ...saved, worktreesDir: '/trees' })
  ssh.renameConnection(id, 'Big box')
  expect(ssh.getConnections()).toEqual([{ ...config, id, name: 'Big box', worktreesDir: '/trees' }])
  expect(() => ssh.renameConnection('gone', 'x')).toThrow('SSH connection gone not found')

  // The name check throws within the transaction before the secrets are stored, so the refused
  // twin leaves no password behind.
  const twin = { ...config, id: 'twin', name: 'Big box', password: 'secret' }
  await expect(ssh.saveConnection(twin)).rejects.toThrow('There is already an SSH connection named "Big box".')
  expect(await credentials.getPassword('twin')).toBeUndefined()

  expect(await ssh.connect(id)).toBe('connected')
  await ssh.deleteConnection(id)
  expect([ssh.getState(id), ssh.getConnections(), await credentials.getPassword(id)]).toEqual([
    'disconnected',
    [],
    undefined,
  ])
})

test('a connection that was imported without its password says so until it has one', async () => {
  const login = { host: 'box', port: 22, username: 'ada', auth_type: 'password', use_agent: 0 } as const
  // Written straight to the table, past `saveConnection`, so that a password login exists without
  // a stored secret.
  run(db.insertInto('ssh_connections').values({ id: 'imported', name: 'Imported', ...login }))
  const [imported] = ssh.getConnections()
  expect(imported).toMatchObject({ id: 'imported', lacksPassword: true })
  // `lacksPassword` is passed back in here, but it is worked out anew from the stored secrets and
  // not saved with the row.
  const saved = await ssh.saveConnection({ ...imported!, password: 'secret' })
  expect(saved).not.toHaveProperty('lacksPassword')
  expect(ssh.getConnections()).toEqual([saved])
})

test('a connection is tested before it is saved', async () => {
  const { success, debugLogs } = await ssh.testConnection(config)
  expect(success).toBe(true)
  expect(debugLogs.join()).toContain('OpenSSH')
  const refused = await ssh.testConnection({ ...config, username: 'nobody-here' })
  const advice = `${config.host}:${config.port} refused the login. Check the username and the key.`
  expect(refused).toMatchObject({ success: false, error: advice })
  const nobody = await ssh.testConnection({ ...config, host: '127.0.0.1', port: 9 })
  expect(nobody).toMatchObject({ success: false, error: '127.0.0.1:9 refused the connection' })
  const noKey = await ssh.testConnection({ ...config, privateKeyPath: '~/no-key' })
  expect(noKey).toMatchObject({ success: false, error: expect.stringContaining('no-key') })
})

// The minimum is 24.0.0, so 22.11.0 is outdated and 24.1.0 is ok; a program that fails counts as
// missing.
test.each([
  ['echo v22.11.0', { status: 'outdated', version: '22.11.0' }],
  ['echo v24.1.0', { status: 'ok', version: '24.1.0' }],
  ['exit 1', { status: 'missing' }],
])('a host whose node does "%s"', async (script, node) => {
  install('node', script)
  expect(await ssh.probeCoreDeps(config)).toEqual({ node, git: { status: 'ok' } })
})

test('a stored password is used where it was left blank, and never sent to another host', async () => {
  // Both servers accept the same password, so a failed login at the second one shows that the
  // password was not sent, not that it was wrong.
  const [own, other] = await Promise.all([1, 2].map(() => startPasswordSshd({ password: 'secret' })))
  try {
    const login = { ...config, authType: 'password', username: 'ada', host: '127.0.0.1' } as const
    const saved = await ssh.saveConnection({ ...login, port: own!.port, password: 'secret' })
    expect(await ssh.testConnection({ ...saved, password: '' })).toMatchObject({ success: true })
    const moved = { ...saved, port: other!.port, password: '' }
    expect(await ssh.testConnection(moved)).toMatchObject({ success: false })
    await expect(ssh.saveConnection(moved)).rejects.toThrow('Enter the password again')
    await ssh.saveConnection({ ...moved, password: 'secret' })
  } finally {
    await Promise.all([own, other].map(server => server!.close()))
  }
})

test('a host that refused the login is tried again with the new password as soon as it is saved', async () => {
  expectLogged(/SshConnectionManager: connection error/)
  const host = await startPasswordSshd({ password: 'new' })
  try {
    const login = { ...config, authType: 'password', username: 'ada', host: host.host, port: host.port } as const
    const saved = await ssh.saveConnection({ ...login, password: 'old' })
    await expect(ssh.reach(saved.id)).rejects.toThrow('refused the login. Check the username and the password.')
    // After the refusal `reach` resolves instead of throwing again, and no connection comes about:
    // the same password would only be refused once more.
    await ssh.reach(saved.id)
    expect(ssh.getState(saved.id)).toBe('disconnected')
    await ssh.saveConnection({ ...saved, password: 'new' })
    // Saving starts the new attempt but does not wait for it, so the state is polled.
    await vi.waitFor(() => expect(ssh.getState(saved.id)).toBe('connected'))
    await ssh.deleteConnection(saved.id)
  } finally {
    await host.close()
  }
})

test('a host that has moved is tried at its new address as soon as that is saved', async () => {
  // It accepts connections, but never answers.
  const silent = createServer().listen(0, '127.0.0.1')
  await once(silent, 'listening')
  const saved = await ssh.saveConnection({ ...config, port: (silent.address() as AddressInfo).port })
  // The expectation is attached before the steps that cause the failure, otherwise the rejection
  // could occur with nothing handling it.
  const attempt = expect(ssh.connect(saved.id)).rejects.toThrow('changed while it was opening')
  // Makes sure that the attempt is under way at the old port before the address changes.
  await once(silent, 'connection')
  await ssh.saveConnection({ ...saved, port: config.port })
  await attempt
  await vi.waitFor(() => expect(ssh.getState(saved.id)).toBe('connected'))
  await ssh.deleteConnection(saved.id)
  silent.close()
})

test('a host that cannot be reached has nothing', async () => {
  const missing = { node: { status: 'missing' }, git: { status: 'missing' } }
  expect(await ssh.probeCoreDeps({ ...config, port: 1 })).toEqual(missing)
  expect(await ssh.installCoreDeps({ ...config, port: 1 })).toMatchObject({ success: false })
})

test('node is installed by the expected installer only, and counts as installed once all steps are done', async () => {
  const host = await connectTestHost(sshd)
  // Writes an `nvm.sh` whose `nvm` function echoes its arguments. The file ends with `false`, so
  // sourcing it fails, which the installation has to ignore.
  const installer = 'mkdir -p ~/.nvm; echo \'nvm() { echo "nvm $*"; [ "$2" != "$FAIL" ]; }; false\' >~/.nvm/nvm.sh\n'
  writeFileSync(join(sshd.home, 'installer'), installer)
  // `curl` is called with `-fsSL -o`, then the target file, then the address, so `$3` is the file
  // to write.
  install('curl', 'cp ~/installer "$3"')
  expect(await ssh.installCoreDeps(config)).toMatchObject({
    success: false,
    output: expect.stringContaining('not the expected one'),
  })

  // The checksum of the fake text lets it pass the check. The address does not matter, as the fake
  // `curl` ignores it.
  const trusted = { url: 'unused', sha256: createHash('sha256').update(installer).digest('hex') }
  const done = await installNode(host, trusted)
  expect(done).toEqual({ success: true, output: expect.stringMatching(/nvm install 24\nnvm alias default 24\n$/) })
  writeFileSync(join(sshd.home, 'installer'), installer)
  // The `nvm.sh` of the run before is still there, but the steps are joined with `&&`, so a failed
  // download must end the installation.
  install('curl', 'exit 7')
  expect(await installNode(host, trusted)).toMatchObject({ success: false })
})

test('folders of a host are listed, folders first', async () => {
  const folder = join(sshd.home, 'listed')
  mkdirSync(join(folder, 'b'), { recursive: true })
  mkdirSync(join(folder, 'A'))
  writeFileSync(join(folder, 'a'), 'text')
  // A link to a folder is listed after the real folders, and `0` would come first if names alone
  // decided.
  symlinkSync('b', join(folder, '0'))
  const { id } = await ssh.saveConnection({ ...config, id: 'box' })
  const { path, entries } = await ssh.listFiles({ connectionId: id, path: `${folder}/` })
  expect(path).toBe(folder)
  expect(entries.map(({ name, type }) => [name, type])).toEqual([
    ['A', 'directory'],
    ['b', 'directory'],
    ['0', 'symlink'],
    ['a', 'file'],
  ])
  expect(entries.at(-1)).toMatchObject({ path: `${folder}/a`, size: 4 })
  // Holds only for a time in milliseconds; one in seconds would be about a thousand times too
  // small.
  expect(entries.at(-1)!.modifiedAt).toBeGreaterThan(Date.now() - 60_000)
  expect(await ssh.listFiles({ connectionId: id, path: '~/listed' })).toEqual({ path: folder, entries })
  expect(await ssh.listFiles({ connectionId: id, path: '~' })).toMatchObject({ path: sshd.home })
  await expect(ssh.listFiles({ connectionId: id, path: '/gone' })).rejects.toThrow('readdir error: No such file')
})
