import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { SshConnectionEvent } from '#shared/events.ts'

import { allowLogged, expectLogged } from '../../../../tests/support/logs.ts'
import { startPasswordSshd } from '../../../../tests/support/password-sshd.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { db, run, type NewRow } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { SshExecutionContext } from '../exec/index.ts'
import { SshConnectionManager } from './connection-manager.ts'
import { memoryCredentials } from './testing.ts'

// A connection that is cut can be reset, or just end, and the host may just be asked for its environment.
allowLogged(/SshConnectionManager: connection error/, /Failed to ask a host for its login shell and environment/)

let sshd: Sshd
beforeAll(async () => {
  sshd = await startSshd()
})
afterAll(() => sshd.close())
beforeEach(freshDatabase)

const credentials = memoryCredentials()
const storeCredentials = async (given: { password?: string; passphrase?: string }) =>
  (await credentials.encryptCredentials('box', given))()
let told: SshConnectionEvent[]
let manager: SshConnectionManager
let home: string

beforeEach(() => {
  // The name contains "auth": an error message with this path must not count as a refused login.
  home = mkdtempSync(join(tmpdir(), 'tolvan-author-'))
  vi.stubEnv('HOME', home)
  told = []
  manager = new SshConnectionManager(credentials, event => void told.push(event))
})
afterEach(async () => {
  await manager.disconnectAll()
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

type Saved = Partial<NewRow<'ssh_connections'>>
const save = (row: Saved = {}) => {
  const { host, port, username, keyFile } = sshd
  const values = {
    id: 'box',
    name: 'My box',
    host,
    port,
    username,
    auth_type: 'key' as const,
    private_key_path: keyFile,
  }
  run(db.replaceInto('ssh_connections').values({ ...values, ...row }))
}
const eventually = (check: () => void) => vi.waitFor(check, 30_000)
/** Waits until the window has been told of the state. */
const until = (type: SshConnectionEvent['type']) => eventually(() => expect(told.at(-1)?.type).toBe(type))
const types = () => told.map(event => event.type)

test('concurrent callers share one attempt and one proxy', async () => {
  save()
  const first = manager.connect('box')
  expect(manager.getConnectionState('box')).toBe('connecting')
  const [proxy, same] = await Promise.all([first, manager.connect('box')])
  expect(same).toBe(proxy)
  expect(await manager.connect('box')).toBe(proxy)
  expect(manager.getAllConnectionStates()).toEqual({ box: 'connected' })

  const closing = manager.disconnect('box')
  expect(await manager.connect('box')).toBe(proxy)
  await closing
  await expect(proxy.exec('true')).resolves.toMatchObject({ exitCode: 0 })
  await manager.disconnect('box')
  const life = ['connecting', 'connected', 'disconnected']
  expect(types()).toEqual([...life, ...life])
  expect(manager.getAllConnectionStates()).toEqual({})
})

test('a push fails when its connection is lost, and the connection comes back by itself', async () => {
  save()
  const proxy = await manager.connect('box')
  const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd })
  const [work, remote] = [join(home, 'work'), join(home, 'remote.git')]
  git(home, 'init', '-q', '--bare', remote)
  git(home, 'init', '-q', work)
  git(work, '-c', 'user.name=a', '-c', 'user.email=a@b.example', 'commit', '-q', '--allow-empty', '-m', 'one')
  writeFileSync(join(remote, 'hooks/pre-receive'), `#!/bin/sh\ntouch '${home}/pushing'\nexec sleep 100\n`, {
    mode: 0o755,
  })

  const push = new SshExecutionContext(proxy, { root: work }).exec('git', ['push', remote, 'HEAD:refs/heads/main'])
  const outcome = expect(push).rejects.toThrow('The SSH connection was lost')
  await eventually(() => expect(existsSync(join(home, 'pushing'))).toBe(true))
  await sshd.stop()
  await outcome
  await until('reconnecting')
  sshd.start()
  await until('reconnected')
  // Between them, attempts fail while the host is not back yet.
  expect(types().slice(0, 4)).toEqual(['connecting', 'connected', 'disconnected', 'reconnecting'])
  expect(types().slice(-2)).toEqual(['connecting', 'reconnected'])
  const sftp = await proxy.getSftp()
  const read = new Promise((resolve, reject) =>
    sftp.readFile(join(work, '.git/HEAD'), (error, data) => (error ? reject(error) : resolve(data.toString()))),
  )
  expect(await read).toMatch(/^ref: /)
})

test('a host that stays away is given up after five attempts', async () => {
  expectLogged(/SshConnectionManager: connection error/, /SshConnectionManager: max reconnect attempts reached/)
  save()
  await manager.connect('box')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  manager.on('connection-event', event => {
    if (event.type === 'reconnecting') setImmediate(() => vi.advanceTimersByTime(event.delayMs))
  })
  const givenUp = new Promise<void>(resolve =>
    manager.on('connection-event', event => {
      if (event.type === 'reconnect-failed') resolve()
    }),
  )
  await sshd.stop()
  await givenUp
  vi.useRealTimers()
  const waits = told.flatMap(event => (event.type === 'reconnecting' ? [event.delayMs] : []))
  expect(waits).toEqual([1000, 2000, 5000, 10_000, 20_000])
  expect(told.slice(-3).map(({ type }) => type)).toEqual(['connecting', 'error', 'reconnect-failed'])
  sshd.start()
  await manager.connect('box')
  expect(types().at(-1)).toBe('connected')
})

test.each([false, true])('a password logs in until it changes, asked for in a dialogue: %s', async interactive => {
  expectLogged(
    /SshConnectionManager: connection error/,
    /SshConnectionManager: reconnect stopped — auth failure/,
    /SshConnectionManager: disconnect called for unknown\/inactive connection/,
  )
  const host = await startPasswordSshd({ password: 'right', interactive })
  await credentials.deleteAllCredentials('box')
  save({ host: host.host, port: host.port, username: host.username, auth_type: 'password' })
  await expect(manager.connect('box')).rejects.toThrow("No password found for SSH connection 'My box' (id: box)")
  await storeCredentials({ password: 'right' })
  const proxy = await manager.connect('box')
  await expect(proxy.exec('echo hello')).resolves.toMatchObject({ stdout: 'hello\n' })

  host.changePassword('other')
  await until('reconnect-failed')
  expect(types().slice(-4)).toEqual(['reconnecting', 'connecting', 'error', 'reconnect-failed'])
  await expect(manager.connect('box')).rejects.toMatchObject({ name: 'SshAuthError' })
  told = []
  await manager.reach('box')
  expect(told).toEqual([])
  await host.close()
})

test('a key with a passphrase and an agent log in', async () => {
  expectLogged(/SshConnectionManager: connection error/)
  save({ private_key_path: sshd.lockedKeyFile })
  await expect(manager.connect('box')).rejects.toThrow(/passphrase/)
  await storeCredentials({ password: '', passphrase: sshd.passphrase })
  await manager.connect('box')

  save({ id: 'other', name: 'other', auth_type: 'agent' })
  vi.stubEnv('SSH_AUTH_SOCK', '')
  await expect(manager.connect('other')).rejects.toThrow('SSH agent socket not found')
  mkdirSync(join(home, '.ssh'), { recursive: true })
  writeFileSync(
    join(home, '.ssh/config'),
    `Host box\n  HostName 127.0.0.1\n  IdentityAgent "${await sshd.startAgent()}"\n`,
  )
  await manager.connect('other')
})

test('more runs on a host than it allows on one connection', async () => {
  const small = await startSshd({ config: ['MaxSessions 3'] })
  onTestFinished(small.close)
  save({ port: small.port, private_key_path: small.keyFile })
  const host = await manager.connect('box')
  // Settings that are saved now are used from the next `connect` on.
  save({ port: 1 })
  const size = { cols: 80, rows: 24 }
  const terminals = await Promise.all(Array.from({ length: 7 }, () => host.openTerminal('read line', size)))
  await host.getSftp()
  const answers = await Promise.all(Array.from({ length: 20 }, (_, i) => host.exec(`echo ${i}`)))
  expect(answers.map(({ stdout }) => Number(stdout))).toEqual(Array.from({ length: 20 }, (_, i) => i))
  expect(small.connections()).toBeGreaterThan(2)
  for (const terminal of terminals) terminal.resume().write('\r')
  await manager.disconnect('box')
  await eventually(() => expect(small.connections()).toBe(0))
})

test('a connection can be closed while it opens, and then be opened again', async () => {
  expectLogged(/SshConnectionManager: disconnect called for unknown\/inactive connection/)
  save()
  const first = manager.connect('box')
  const refused = expect(first).rejects.toThrow('closed while it was opening')
  await manager.disconnect('box')
  const proxy = await manager.connect('box')
  await refused
  expect(proxy.isConnected).toBe(true)
  await eventually(() => expect(sshd.connections()).toBe(1))
})

test('a host that hangs up before the login fails the attempt', async () => {
  expectLogged(
    /SshConnectionManager: connection error/,
    /SshConnectionManager: disconnect called for unknown\/inactive connection/,
  )
  const server = createServer(socket => socket.end('SSH-2.0-short\r\n')).listen(0, '127.0.0.1')
  await eventually(() => expect(server.listening).toBe(true))
  save({ port: (server.address() as AddressInfo).port })
  await expect(manager.connect('box')).rejects.toMatchObject({ name: 'SshConnectionError' })
  expect(types()).toEqual(['connecting', 'error'])
  server.close()
  await expect(manager.connect('gone')).rejects.toThrow("SSH connection 'gone' not found")
})

/** Forwards to the host, until its sockets are paused. */
async function putBetween(): Promise<{ sockets: Socket[]; port: number }> {
  const sockets: Socket[] = []
  const between = createServer(socket => {
    const host = connect(sshd.port, '127.0.0.1')
    sockets.push(
      socket.on('error', () => {}),
      host.on('error', () => {}),
    )
    socket.pipe(host).pipe(socket)
  }).listen(0, '127.0.0.1')
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy()
    between.close()
  })
  await eventually(() => expect(between.listening).toBe(true))
  return { sockets, port: (between.address() as AddressInfo).port }
}

test('a connected host that does not answer is reported, and a command that takes long is no silence', async () => {
  const { sockets, port } = await putBetween()
  manager = new SshConnectionManager(credentials, event => void told.push(event), 500)
  save({ port })
  const proxy = await manager.connect('box')
  await proxy.exec('exec sleep 3')
  expect(types()).toEqual(['connecting', 'connected'])
  for (const socket of sockets) socket.pause()
  await until('silent')
  expect(manager.getConnectionState('box')).toBe('silent')
  for (const socket of sockets) socket.resume()
  await until('answering')
  expect(manager.getConnectionState('box')).toBe('connected')

  // As after a change of the network, only new connections get through.
  for (const socket of sockets) socket.unpipe().pause()
  await eventually(() => expect(manager.getConnectionState('box')).toBe('silent'))
  const lost = expect(proxy.exec('true')).rejects.toThrow('connection was lost')
  await manager.reconnect('box')
  await lost
  await expect(proxy.exec('true')).resolves.toMatchObject({ exitCode: 0 })
})

test('before the program ends it closes connections to hosts that do not answer, and no others', async () => {
  expectLogged(/SshConnectionManager: disconnect called for unknown\/inactive connection/)
  const { sockets, port } = await putBetween()
  save()
  save({ id: 'frozen', name: 'Frozen', port })
  const [healthy, frozen] = await Promise.all([manager.connect('box'), manager.connect('frozen')])
  await frozen.exec('true')
  for (const socket of sockets) socket.unpipe().pause()
  const waiting = expect(frozen.exec('true')).rejects.toThrow('connection was lost')
  await manager.cutSilentHosts(2000)
  await waiting
  await expect(healthy.exec('true')).resolves.toMatchObject({ exitCode: 0 })
  expect([healthy.isConnected, frozen.isConnected]).toEqual([true, false])
})

test('a connection of a task is not opened again', async () => {
  expectLogged(/SshConnectionManager: disconnect called for unknown\/inactive connection/)
  const { host, port, username, keyFile } = sshd
  const proxy = await manager.connectFromConfig('task:1', { host, port, username, privateKey: readFileSync(keyFile) })
  await sshd.cut()
  await until('disconnected')
  expect(proxy.isConnected).toBe(false)
  expect(manager.getConnectionState('task:1')).toBe('disconnected')
})

test('the key of a new host is stored, and another key is refused later', async () => {
  expectLogged(
    /SshConnectionManager: connection error/,
    /KnownHost: the key of a new host could not be noted/,
    /KnownHost: the known hosts could not be read/,
  )
  const knownHosts = join(home, '.ssh/known_hosts')
  mkdirSync(join(home, '.ssh'))
  writeFileSync(knownHosts, 'other.example ssh-ed25519 AAAA')
  save()
  await manager.connect('box')
  await manager.disconnect('box')
  const noted = readFileSync(knownHosts, 'utf8')
  expect(noted).toMatch(new RegExp(`^other.example ssh-ed25519 AAAA\n\\[127.0.0.1\\]:${sshd.port} ssh-ed25519 \\S+\n$`))

  // As OpenSSH stores names by default on many systems. A host with another kind of key listed must show that one.
  const keyOf = (kind: string) =>
    readFileSync(join(sshd.folder, `host-${kind}.pub`), 'utf8')
      .split(' ')
      .slice(0, 2)
      .join(' ')
  writeFileSync(knownHosts, `[127.0.0.1]:${sshd.port} ${keyOf('ecdsa')}\n`)
  execFileSync('ssh-keygen', ['-q', '-H', '-f', knownHosts], { stdio: 'ignore' })
  await manager.connect('box')
  await manager.disconnect('box')
  expect(readFileSync(knownHosts, 'utf8')).toMatch(/^\|1\|\S+ ecdsa-sha2-nistp256 \S+\n$/)

  const foreign = readFileSync(`${sshd.keyFile}.pub`, 'utf8')
  writeFileSync(knownHosts, `[127.0.0.1]:* ${foreign}`)
  await expect(manager.connect('box')).rejects.toMatchObject({
    name: 'SshConnectionError',
    message: expect.stringContaining(`The host key of [127.0.0.1]:${sshd.port} is not the one in ${knownHosts}`),
  })
  appendFileSync(knownHosts, `@revoked * ${keyOf('ed25519')}\n`)
  await expect(manager.connect('box')).rejects.toThrow('is marked as revoked')

  rmSync(knownHosts)
  symlinkSync('/no/such/folder/known_hosts', knownHosts)
  await manager.connect('box')
  await manager.disconnect('box')

  // A folder in the place of the file, which cannot be read.
  rmSync(knownHosts)
  mkdirSync(knownHosts)
  await manager.connect('box')
})
