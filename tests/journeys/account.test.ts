import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { expect, onTestFinished, test } from 'vitest'

import { processesOf } from '../support/processes.ts'
import { launchTolvan } from '../support/tolvan.ts'
import { waitFor } from '../support/wait-for.ts'

/** What the program prints at its start. */
const addressOf = (output: string) => /http:\/\/127\.0\.0\.1:\d+/.exec(output.slice(output.lastIndexOf('keeps')))?.[0]

test('a person stays signed in over restarts and crashes, until they sign out', async () => {
  const tolvan = await launchTolvan()
  onTestFinished(() => tolvan.close())
  const { user } = await tolvan.invoke('account.getSession')
  expect(user).toMatchObject({ username: 'Ada' })
  const address = addressOf(tolvan.output)

  await tolvan.restart()
  await tolvan.kill()
  await waitFor('all processes to end', () => processesOf(tolvan.userData).length === 0 || undefined)
  await tolvan.restart()
  expect(await tolvan.invoke('account.getSession')).toMatchObject({ isSignedIn: true, user })
  expect(await tolvan.invoke('account.validateSession')).toBe(true)
  expect(addressOf(tolvan.output)).toBe(address)
})

test('nothing that other people on this machine can see lets them in', async () => {
  const tolvan = await launchTolvan({ env: { LOG_LEVEL: 'debug' } })
  onTestFinished(() => tolvan.close())
  const accounts = new DatabaseSync(join(tolvan.userData, 'account.db'), { readOnly: true })
  const [key, signingKey] = ['key', 'signing-key'].map(name =>
    String(accounts.prepare('SELECT value FROM service_values WHERE name = ?').get(name)?.value),
  )
  accounts.close()
  const commands = execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8', maxBuffer: 1 << 26 })
  const stored = readdirSync(tolvan.userData)
    .filter(name => name.startsWith('tolvan4.db'))
    .map(name => readFileSync(join(tolvan.userData, name), 'latin1'))
  const page = await tolvan.page.evaluate(() =>
    JSON.stringify([location.href, document.cookie, Object.entries(localStorage)]),
  )
  for (const text of [commands, tolvan.output, page, ...stored]) {
    expect(text.includes(key!) || text.includes(signingKey!)).toBe(false)
    // How each access token begins.
    expect(text).not.toContain('eyJhbGciOiJIUzI1NiIs')
  }
})
