import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

import { beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { hasBusyBox, makeSmallSystem } from '../../../../tests/support/small-system.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { LocalExecutionContext, SshExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem, SshFileSystem } from '../../host/fs/index.ts'
import type { SshClientProxy } from '../../host/ssh/index.ts'
import { connectTestHost } from '../../host/ssh/testing.ts'
import { whileClaudeWaits } from '../config-files/index.ts'
import { ClaudeTrustService } from './claude-trust-service.ts'

const settings = { autoGenerateName: true, autoTrustWorktrees: true }
const service = new ClaudeTrustService({ getTaskSettings: () => settings })
const TRUSTED = { hasTrustDialogAccepted: true, hasCompletedProjectOnboarding: true }

let home: string
let config: string

beforeEach(freshDatabase)
beforeEach(() => {
  settings.autoTrustWorktrees = true
})

const read = () => readFileSync(config, 'utf8')

describe.each(['this machine', 'an SSH host'])('on %s', place => {
  let sshd: Sshd
  let proxy: SshClientProxy

  if (place === 'an SSH host') {
    beforeAll(async () => {
      sshd = await startSshd()
      proxy = await connectTestHost(sshd)
      return async () => {
        proxy.client.end()
        await sshd.close()
      }
    })
  }
  beforeEach(() => {
    home = sshd?.home ?? mkdtempSync(join(tmpdir(), 'tolvan-trust-'))
    config = join(home, '.claude.json')
    mkdirSync(home, { recursive: true })
    return () => rmSync(home, { recursive: true })
  })

  const host = () => ({
    connectionId: 'box',
    ctx: new SshExecutionContext(proxy),
    remoteFs: new SshFileSystem(proxy, '/'),
  })
  const trust = (cwd: string, providerId = 'claude', bringsSettings = async () => false, env: NodeJS.ProcessEnv = {}) =>
    sshd
      ? service.maybeAutoTrustSsh({ providerId, cwd, bringsSettings, env, ...host() })
      : service.maybeAutoTrustLocal({ providerId, cwd, bringsSettings, env, homedir: home })
  const forget = (folder: string) => (sshd ? service.forgetSsh(folder, host()) : service.forgetLocal(folder, home))

  test('worktrees that start together are all trusted, and the rest of the file stays as it is', async () => {
    const before = `{
  "oauth": { "token": "secret" },   "starts": 12345678901234567890,
  "projects": {
    "/old": { "hasTrustDialogAccepted": false },
    "/half": {
      "allowedTools": ["x"],
      "hasTrustDialogAccepted": true
    }
  }
}`
    writeFileSync(config, before)
    await Promise.all(['/half', '/a', '/b', '/c'].map(folder => trust(folder)))
    expect(JSON.parse(read())).toEqual({
      ...JSON.parse(before),
      projects: {
        '/old': { hasTrustDialogAccepted: false },
        '/half': { allowedTools: ['x'], ...TRUSTED },
        '/a': TRUSTED,
        '/b': TRUSTED,
        '/c': TRUSTED,
      },
    })
    expect(read().startsWith(before.slice(0, before.indexOf('"x"')))).toBe(true)

    const { ino } = statSync(config)
    await trust('/a')
    expect(statSync(config).ino).toBe(ino)
  })

  test('trust ends when settings are added to the folder or the folder is removed, but not what the person said', async () => {
    const said = { hasTrustDialogAccepted: true, allowedTools: ['x'] }
    writeFileSync(config, JSON.stringify({ projects: { '/persons': said } }))
    const addSettings = async () => true
    for (const folder of ['/persons', '/changed', '/removed']) await trust(folder)
    for (const folder of ['/persons', '/changed']) await trust(folder, 'claude', addSettings)
    for (const folder of ['/persons', '/removed']) await forget(folder)
    const projects = () => JSON.parse(read()).projects
    expect(projects()).toEqual({ '/persons': { ...said, ...TRUSTED } })

    // The agent has asked, and the person has agreed.
    writeFileSync(config, JSON.stringify({ projects: { '/changed': said } }))
    await trust('/changed', 'claude', addSettings)
    expect(projects()).toEqual({ '/changed': said })
  })

  test('each account of the person trusts the folder in its own settings, until the folder is removed', async () => {
    const folder = join(home, 'tree')
    const accounts = [home, join(home, 'work'), join(folder, '.private')]
    for (const account of accounts) mkdirSync(account, { recursive: true })
    const projects = () => accounts.map(path => JSON.parse(readFileSync(join(path, '.claude.json'), 'utf8')).projects)
    for (const CLAUDE_CONFIG_DIR of [undefined, accounts[1], '.private']) {
      await trust(folder, 'claude', undefined, { CLAUDE_CONFIG_DIR })
    }
    expect(projects()).toEqual(accounts.map(() => ({ [folder]: TRUSTED })))
    await forget(folder)
    expect(projects()).toEqual([{}, {}, {}])
  })

  test.each([
    ['no file', undefined],
    ['a blank file', '\n'],
  ])('%s becomes one that only its owner may read', async (_, text) => {
    if (text !== undefined) writeFileSync(config, text, { mode: 0o600 })
    await trust('/a')
    expect(JSON.parse(read())).toEqual({ projects: { '/a': TRUSTED } })
    expect(statSync(config).mode & 0o777).toBe(0o600)
    // If the person's shell is fish, it makes folders on the host.
    expect(readdirSync(home).filter(name => !['.config', '.local'].includes(name))).toEqual(['.claude.json'])
  })

  test('a running agent and this program wait for each other', async () => {
    writeFileSync(config, '{}')
    const folders = ['/a', '/b', '/c']
    const starts = 20
    const work = async () => {
      for (let start = 1; start <= starts; start++) {
        await whileClaudeWaits(config, async () => {
          const known = JSON.parse(read())
          await sleep(5)
          writeFileSync(config, JSON.stringify({ ...known, starts: start }))
        })
        await sleep(20)
      }
    }
    await Promise.all([work(), ...folders.map(folder => trust(folder))])
    expect(JSON.parse(read())).toEqual({ starts, projects: Object.fromEntries(folders.map(name => [name, TRUSTED])) })
    expect(readdirSync(home)).toEqual(['.claude.json'])
  })

  test('permissions and a symbolic link stay', async () => {
    mkdirSync(join(home, 'dotfiles'))
    const target = join(home, 'dotfiles/claude.json')
    writeFileSync(target, '{}')
    chmodSync(target, 0o640)
    symlinkSync('dotfiles/claude.json', config)
    await trust('/a')
    expect(JSON.parse(readFileSync(target, 'utf8'))).toHaveProperty(['projects', '/a'], TRUSTED)
    expect(statSync(target).mode & 0o777).toBe(0o640)
    expect(readdirSync(join(home, 'dotfiles'))).toEqual(['claude.json'])
  })

  test.each(['[]', '{"projects": {', Buffer.from([0x7b, 0xff, 0x7d])])('%j stays byte for byte', async text => {
    expectLogged(/ClaudeTrustService: (refusing to overwrite|failed to auto-trust)/)
    writeFileSync(config, text)
    await trust('/a')
    expect(readFileSync(config)).toEqual(Buffer.from(text))
  })

  test.runIf(place === 'an SSH host')('a file that no other can replace is changed as well', async () => {
    // There is no room for a longer name beside it.
    const name = 'é'.repeat(127)
    writeFileSync(join(home, name), `{"title":"é"}`)
    symlinkSync(name, config)
    await trust('/è')
    await trust('/é')
    expect(JSON.parse(read())).toEqual({ title: 'é', projects: { '/è': TRUSTED, '/é': TRUSTED } })
    expect(readdirSync(home)).toEqual(['.claude.json', name])
  })

  test.runIf(place === 'an SSH host')(
    'the keys of its tools are in no argument, which all on the host could read',
    async () => {
      const tools = { build: { env: { KEY: "it's\\n secret\n" } } }
      writeFileSync(
        config,
        JSON.stringify({ projects: { '/a': { hasTrustDialogAccepted: false, mcpServers: tools } } }),
      )
      const exec = vi.spyOn(SshExecutionContext.prototype, 'exec')
      onTestFinished(() => exec.mockRestore())
      await trust('/a')
      expect(JSON.parse(read())).toEqual({ projects: { '/a': { ...TRUSTED, mcpServers: tools } } })
      expect(exec.mock.calls.flatMap(([, args]) => args).join()).not.toContain('secret')
    },
  )

  test.runIf(place === 'an SSH host')('a linked worktree is trusted under its real path', async () => {
    mkdirSync(join(home, 'real'))
    symlinkSync('real', join(home, 'link'))
    await trust(join(home, 'link'))
    expect(Object.keys(JSON.parse(read()).projects)).toEqual([join(home, 'real')])
  })

  test('nothing is trusted for other agents, or if the person wants to be asked or has to be', async () => {
    await trust('/a', 'codex')
    await trust('/a', 'claude', async () => true)
    settings.autoTrustWorktrees = false
    await trust('/a')
    expect(readdirSync(home)).toEqual([])
  })
})

test('on Windows a folder is trusted with both kinds of slashes, until it is removed', async () => {
  home = mkdtempSync(join(tmpdir(), 'tolvan-trust-'))
  config = join(home, '.claude.json')
  onTestFinished(() => rmSync(home, { recursive: true }))
  const onWindows = new ClaudeTrustService({ getTaskSettings: () => settings, platform: 'win32' })
  await onWindows.maybeAutoTrustLocal({ providerId: 'claude', cwd: 'C:/trees/a', homedir: home })
  expect(JSON.parse(read())).toEqual({ projects: { 'C:\\trees\\a': TRUSTED, 'C:/trees/a': TRUSTED } })
  await onWindows.forgetLocal('C:\\trees\\a', home)
  expect(JSON.parse(read())).toEqual({ projects: {} })
})

test.each(['usual', ...(hasBusyBox ? ["BusyBox's"] : [])])(
  'no change of an agent is lost with %s tools',
  async tools => {
    home = mkdtempSync(join(tmpdir(), 'tolvan-trust-'))
    config = join(home, '.claude.json')
    onTestFinished(() => rmSync(home, { recursive: true }))
    if (tools !== 'usual') vi.stubEnv('PATH', makeSmallSystem(join(home, 'bin')))
    onTestFinished(() => void vi.unstubAllEnvs())
    writeFileSync(config, '{"starts":1}')
    const ctx = new LocalExecutionContext()
    const exec = ctx.exec.bind(ctx)
    vi.spyOn(ctx, 'exec').mockImplementationOnce(async (...question) => {
      const before = await exec(...question)
      writeFileSync(config, '{"starts":2}')
      return before
    })
    const remoteFs = new LocalFileSystem('/')
    await service.maybeAutoTrustSsh({
      providerId: 'claude',
      cwd: '/a',
      connectionId: 'box',
      ctx,
      remoteFs,
      homedir: home,
    })
    expect(JSON.parse(read())).toEqual({ starts: 2, projects: { '/a': TRUSTED } })
  },
)
