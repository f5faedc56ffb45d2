/*
 * Starts one real server for a temporary folder and reaches it by HTTP requests, bare connections
 * and a browser. The folder lies inside a parent with a secret, so the tests can tell when a path
 * or a link leads out. The tests share the server and the files, which stay until the last one is
 * done.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { get } from 'node:http'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

import { chromium } from 'playwright-core'
import { afterAll, expect, test, vi } from 'vitest'

import { PATIENCE_MS } from '../../../../tests/support/wait-for.ts'
import { findBrowser } from '../../../shell/browser/find.js'
import { FilePageServer } from './file-page-server.ts'

const outside = mkdtempSync(join(tmpdir(), 'tolvan-pages-'))
const folder = join(outside, 'copy')
mkdirSync(join(folder, '.git'), { recursive: true })
mkdirSync(join(folder, 'site'))
writeFileSync(join(outside, 'secret'), 'secret')
writeFileSync(join(folder, '.git/config'), 'token')
writeFileSync(join(folder, '.env'), 'KEY=1')
writeFileSync(join(folder, 'für 50%.txt'), 'found')
symlinkSync(outside, join(folder, 'out'))
writeFileSync(
  join(folder, 'site/index.html'),
  `<title>waiting</title><script>
    fetch('../.env').then(answer => answer.text()).then(text => document.title = text, () => document.title = 'refused')
  </script>`,
)
const server = new FilePageServer()
afterAll(() => {
  server.dispose()
  rmSync(outside, { recursive: true })
})

/** Sends a request as a browser does, which finds every name below "localhost" on this machine. */
function ask(address: string, options: { host?: string; path?: string; range?: string } = {}) {
  // What is left in `headers`, such as `range`, is sent as it is. The path also goes out as given,
  // so `/../secret` reaches the server unresolved.
  const { host = new URL(address).host, path = new URL(address).pathname, ...headers } = options
  return new Promise<[number | undefined, string]>((resolve, reject) => {
    get({ port: new URL(address).port, path, headers: { host, ...headers } }, response => {
      text(response).then(body => resolve([response.statusCode, body]), reject)
    }).on('error', reject)
  })
}

test('the name of a working copy gives access to its files, and to nothing else', async () => {
  const address = await server.getAddress(folder, 'für 50%.txt')
  expect(await ask(address)).toEqual([200, 'found'])
  // Both ends of a range count and start at zero: bytes 1 to 2 of `found` are `ou`.
  expect(await ask(address, { range: 'bytes=1-2' })).toEqual([206, 'ou'])
  expect(await server.getAddress(folder, 'a')).toBe(new URL('/a', address).href)
  // The port alone is not enough: without the random name in the host, the answer is 403.
  expect(await ask(address, { host: `localhost:${new URL(address).port}` })).toEqual([403, ''])
  // `/out/secret` goes through the link to the parent, and `/%` can't be decoded. Each failure
  // gives the same 404, which doesn't tell why.
  for (const path of ['/out/secret', '/../secret', '/%2e%2e/secret', '/.git/config', '/none', '/%'])
    expect(await ask(address, { path })).toEqual([404, 'Not found'])
})

test('another program cannot use up the file descriptors of this one', async () => {
  const port = Number(new URL(await server.getAddress(folder, 'a')).port)
  const idle = Array.from({ length: 200 }, () => connect(port).on('error', () => {}))
  // The connections send nothing. At least 100 of the 200 must be closed from the other side, but
  // not all.
  await vi.waitUntil(() => idle.filter(({ closed }) => closed).length >= 100, PATIENCE_MS)
  expect(idle.some(({ closed }) => !closed)).toBe(true)
  for (const socket of idle) socket.destroy()
})

test('a page can run scripts, but cannot read the files beside it', async () => {
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  const page = await browser.newPage()
  // The address has no slash at the end, so the server first redirects to `/site/`, where it finds
  // `index.html`.
  await page.goto(await server.getAddress(folder, 'site'))
  await page.waitForFunction(() => document.title !== 'waiting')
  expect(await page.title()).toBe('refused')
  await browser.close()
})
