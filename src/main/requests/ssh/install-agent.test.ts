import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import type { SshConnectionConfig } from '#shared/ssh.ts'

import type { Accounts } from '../../../../tests/support/accounts.ts'
import { startAccount } from '../../../../tests/support/own-account.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { tolvanAccountService } from '../../core/account/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { automationsController as automations } from '../../library/automations/index.ts'
import { installAgent, whyNoAgent } from './install-agent.ts'

let sshd: Sshd
let accounts: Accounts
let config: SshConnectionConfig
let file: string

beforeEach(async () => {
  const closeDatabase = freshDatabase()
  sshd = await startSshd()
  const { home, host, port, username, keyFile: privateKeyPath } = sshd
  vi.stubEnv('HOME', home)
  vi.stubEnv('TOLVAN_KEY_FILE', join(home, 'key'))
  config = { name: 'Box', host, port, username, authType: 'key', privateKeyPath, useAgent: false }
  accounts = await startAccount()
  file = join(sshd.folder, 'built-agent.js')
  writeFileSync(file, 'the agent')
  mkdirSync(join(home, 'bin'))
  writeFileSync(join(home, '.bash_profile'), 'PATH=~/bin:$PATH')
  return async () => {
    await accounts.close()
    vi.unstubAllEnvs()
    await sshd.close()
    closeDatabase()
  }
})

const putProgram = (name: string, script: string) =>
  writeFileSync(join(sshd.home, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
const install = () => installAgent(config, 'box', { file, isHosted: true })

test('the agent gets its host and the session of the person, which nobody else can read', async () => {
  putProgram('npm', 'exit 1')
  putProgram('pm2', 'echo "$*" >>~/calls')
  mkdirSync(join(sshd.home, '.tolvan-agent'))
  const settings = join(sshd.home, '.tolvan-agent/config.json')
  writeFileSync(settings, 'of an earlier installation', { mode: 0o644 })

  const installed = await install()
  const [host] = await automations.listHosts()
  expect(host).toMatchObject({ name: 'Box', sshConnectionId: 'box' })
  expect(installed).toEqual({
    success: true,
    hostId: host!.id,
    output: `Created ~/.tolvan-agent/
Uploaded agent.js
Wrote config.json
Installed pm2
Started agent via pm2`,
  })
  expect(readFileSync(join(sshd.home, '.tolvan-agent/agent.js'), 'utf8')).toBe('the agent')
  expect(statSync(settings).mode & 0o777).toBe(0o600)
  expect(JSON.parse(readFileSync(settings, 'utf8'))).toEqual({
    hostId: host!.id,
    supabaseUrl: accounts.url,
    supabaseAnonKey: accounts.key,
    ...(await tolvanAccountService.getSupabaseSessionForAgent()),
  })
  const start = `start node --name tolvan-agent -- ${sshd.home}/.tolvan-agent/agent.js`
  expect(readFileSync(join(sshd.home, 'calls'), 'utf8')).toBe(`delete tolvan-agent\n${start}\nsave\n`)
})

test('an installation that fails says at which step', async () => {
  putProgram('npm', '')
  putProgram('pm2', '[ "$1" != start ] || { echo "no memory"; exit 1; }')
  expect(await install()).toEqual({
    success: false,
    output: expect.stringMatching(/^Created .*\nInstalled pm2\nError: no memory$/s),
  })
  accounts.disturb('POST /rest/v1/hosts', { status: 500, body: { message: 'overloaded' } })
  expect(await install()).toEqual({ success: false, output: 'Failed to register host: overloaded' })
})

test('without an agent or a hosted account service no host is registered', async () => {
  expect(whyNoAgent({ file, isHosted: true })).toBeUndefined()
  expect(whyNoAgent({ file, isHosted: false })).toContain('hosted account service')
  rmSync(file)
  expect(await install()).toEqual({
    success: false,
    output: expect.stringContaining('This build has no agent for hosts'),
  })
  expect(await automations.listHosts()).toEqual([])
})
