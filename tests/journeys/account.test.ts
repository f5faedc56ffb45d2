import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { afterAll, beforeAll, expect, test } from 'vitest'

import { accessibilityFaults } from '../support/accessibility.ts'
import { startGitHubServer, type GitHubServer } from '../support/github-server.ts'
import { startHttpService } from '../support/http-service.ts'
import { processesOf } from '../support/processes.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { waitFor } from '../support/wait-for.ts'

const pictures = join(import.meta.dirname, '../output')
const folder = mkdtempSync(join(tmpdir(), 'tolvan-account-'))
const noBrowser = join(folder, 'no-browser')
let github: GitHubServer
let pages: Awaited<ReturnType<typeof startHttpService>>
let tolvan: Tolvan

/** A service on whose page people connect GitHub. They agree at once. */
function startPages(accessToken: string) {
  return startHttpService(({ path }) => {
    const { pathname, searchParams } = new URL(path, 'http://localhost')
    if (pathname === '/auth/github/exchange') return { body: { accessToken } }
    const answer = new URLSearchParams({ code: 'c1', state: searchParams.get('state') ?? '' })
    return { status: 302, headers: { location: `${searchParams.get('redirect_uri')}?${answer.toString()}` } }
  })
}

beforeAll(async () => {
  github = await startGitHubServer()
  pages = await startPages(github.addUser('eve'))
  const browser = join(import.meta.dirname, '../support/browser/xdg-open')
  const opener = `#!/bin/sh\n[ ! -e ${noBrowser} ] && exec ${browser} "$@"\nexit 3\n`
  writeFileSync(join(folder, 'xdg-open'), opener, { mode: 0o755 })
  // A login shell could set another PATH.
  const own = { LOG_LEVEL: 'debug', SHELL: 'true', PATH: [folder, process.env.PATH].join(delimiter) }
  tolvan = await launchTolvan({ env: { ...github.env, ...own, TOLVAN_GITHUB_OAUTH_URL: pages.url } })
})
afterAll(async () => {
  await tolvan?.close()
  await Promise.all([github?.close(), pages?.close()])
  rmSync(folder, { recursive: true })
})

test('a person with an account connects GitHub without entering a code', async () => {
  const { page } = tolvan
  await page.getByRole('button', { name: 'Create New Project' }).click()
  await page.getByRole('button', { name: 'Connect GitHub' }).click()
  await page.getByText('Signed in as eve').waitFor()
  await page.keyboard.press('Escape')
})

test('a person signs out and in again on the page of the account', async () => {
  const { page } = tolvan
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Settings').click()
  await button('Account').click()
  await page.getByText('Connected as @Ada').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  await button('Sign Out').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Sign Out' }).click()
  await button('Entrar').waitFor()
  await page.screenshot({ path: join(pictures, 'account.png') })

  // Without a browser of the person's own, the sign-in opens in the one that shows the window.
  writeFileSync(noBrowser, '')
  await button('Entrar').click()
  const signIn = await waitFor('the sign-in', () =>
    page
      .context()
      .pages()
      .find(each => each.url().includes('/auth/v1/authorize')),
  )
  const selected = () => signIn.evaluate(() => document.activeElement && String(getSelection()))
  await waitFor('the name to be selected', async () => (await selected()) === 'Ada' || undefined)
  await signIn.keyboard.type('Grace')
  await signIn.keyboard.press('Enter')
  // Grace is new here.
  await page.getByRole('heading', { name: 'Bem-vindo ao Tolvan.' }).waitFor()
  await tolvan.invoke('account.completeOnboarding')
  await page.getByText('Connected as @Grace').waitFor()
})

test('a person stays signed in over restarts and crashes, at the same address', async () => {
  const address = () => tolvan.output.match(/keeps your account on this computer, at \S+/g)?.at(-1)
  const before = { session: await tolvan.invoke('account.getSession'), address: address() }
  expect(before.session.user).toMatchObject({ username: 'Grace' })
  await tolvan.restart()
  await tolvan.kill()
  await waitFor('all processes to end', () => processesOf(tolvan.userData).length === 0 || undefined)
  await tolvan.restart()
  expect({ session: await tolvan.invoke('account.getSession'), address: address() }).toEqual(before)
  expect(await tolvan.invoke('account.validateSession')).toBe(true)
})

test('nothing that other people on this machine can see lets them in', async () => {
  const accounts = new DatabaseSync(join(tolvan.userData, 'account.db'), { readOnly: true })
  const [key, signingKey] = ['key', 'signing-key'].map(name =>
    String(accounts.prepare('SELECT value FROM service_values WHERE name = ?').get(name)?.value),
  )
  accounts.close()
  const commands = execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8', maxBuffer: 1 << 26 })
  const databases = (start: string) =>
    readdirSync(tolvan.userData)
      .filter(name => name.startsWith(start))
      .map(name => readFileSync(join(tolvan.userData, name), 'latin1'))
  const page = await tolvan.page.evaluate(() =>
    JSON.stringify([location.href, document.cookie, Object.entries(localStorage)]),
  )
  const elsewhere = [commands, tolvan.output, page, ...databases('tolvan4.db')]
  for (const text of elsewhere) expect(text.includes(key!) || text.includes(signingKey!)).toBe(false)
  // How each access token begins.
  for (const text of [...elsewhere, ...databases('account.db')]) expect(text).not.toContain('eyJhbGciOiJIUzI1NiIs')
})
