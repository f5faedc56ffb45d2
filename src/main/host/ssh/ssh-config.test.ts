import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { classifyError } from './errors.ts'
import { normalizeRemoteShell } from './remote-shell.ts'
import { findAgentSocket, parseSshConfigFile } from './ssh-config.ts'

test.each([
  ['All configured authentication methods failed', 'client-authentication', 'SshAuthError'],
  ['Too many authentication failures', undefined, 'SshAuthError'],
  ['Timed out while waiting for handshake', 'client-timeout', 'SshTimeoutError'],
  ['getaddrinfo ENOTFOUND auth.example', 'client-socket', 'SshConnectionError'],
])('"%s" is a failure of its kind', (message, level, name) => {
  expect(classifyError(Object.assign(new Error(message), { level }))).toMatchObject({ name, message })
})

test.each([
  ['/bin/bash\n', '/bin/bash'],
  ['/usr/bin/fish', '/bin/sh'],
  ['zsh', '/bin/sh'],
  ['', '/bin/sh'],
])('the login shell "%s" runs commands in %s', (raw, shell) => expect(normalizeRemoteShell(raw)).toBe(shell))

test('the hosts of the SSH configuration are read', async () => {
  const home = mkdtempSync(join(tmpdir(), 'tolvan-home-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
  })
  vi.stubEnv('HOME', home)
  vi.stubEnv('SSH_AUTH_SOCK', '/run/agent')
  expect(await parseSshConfigFile()).toEqual([])
  mkdirSync(join(home, '.ssh'))
  const config = `User nobody
    # HostName commented
    Host *
      IdentityAgent /everywhere
    HOST Web
      HostName old.example
      hostname web.internal
      Port 22x
      IdentityFile '~/keys/web'
      IdentityAgent "~/agent"
    Host one two
      Port 2222
    Host quiet
      IdentityAgent none
    Host plain
      IdentityAgent SSH_AUTH_SOCK`
  writeFileSync(join(home, '.ssh/config'), config)
  expect((await parseSshConfigFile()).slice(0, 2)).toEqual([
    { host: 'Web', hostname: 'web.internal', identityFile: join(home, 'keys/web'), identityAgent: join(home, 'agent') },
    { host: 'one two', port: 2222 },
  ])
  const sockets = ['web', 'WEB.internal', 'two', 'quiet', 'plain'].map(findAgentSocket)
  const agent = join(home, 'agent')
  expect(await Promise.all(sockets)).toEqual([agent, agent, '/run/agent', undefined, '/run/agent'])
})
