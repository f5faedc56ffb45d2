import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

import { makeCertificate } from '../../../../tests/support/certificate.ts'
import { startHttpService, type ServiceReply } from '../../../../tests/support/http-service.ts'
import { requestJson } from './index.ts'

async function start(...options: Parameters<typeof startHttpService>) {
  const service = await startHttpService(...options)
  onTestFinished(() => service.close())
  return service
}

test('an answer of any size is read, and an invalid one is explained', async () => {
  const large = 'x'.repeat(5_000_000)
  const elsewhere = await start()
  const server = await start(({ path, body }): ServiceReply => {
    if (path === '/large') return { body: { large, body } }
    if (path === '/page') return { headers: { 'Content-Type': 'text/html' }, text: '<html>Sign in</html>' }
    if (path === '/nothing') return { status: 404, text: '<html>No such page</html>' }
    if (path === '/away') return { status: 302, headers: { Location: `${elsewhere.url}/large` } }
    if (path === '/plain') return { status: 301, headers: { Location: `https://${host}/plain` } }
    if (path === '/near') return { status: 301, headers: { Location: '/sign-in' } }
    return path === '/words' ? { status: 400, text: `No: ${large}` } : { status: 503, text: '<html>Busy</html>' }
  })
  const { host } = new URL(server.url)
  const ask = (path: string) => requestJson(server.url + path, { headers: { Token: 'secret' } })
  const post = { method: 'POST', headers: {}, body: { a: 1 } }
  expect(await requestJson(`${server.url}/large`, post)).toEqual({ large, body: { a: 1 } })
  for (const path of ['/page', '/nothing']) {
    await expect(ask(path)).rejects.toThrow(`${host} answered with a web page instead of data. Check the address.`)
  }
  await expect(ask('/away')).rejects.toThrow(`${host} sends requests on to ${elsewhere.url}. Check the address.`)
  await expect(ask('/plain')).rejects.toThrow(`${host} sends requests on to https://${host}. Check the address.`)
  await expect(ask('/near')).rejects.toThrow(`${host} sends requests on to /sign-in.`)
  await expect(ask('/words')).rejects.toMatchObject({
    status: 400,
    message: expect.stringMatching(/status 400: No: x+$/),
  })
  await expect(ask('/busy')).rejects.toMatchObject({ status: 503, message: `${host} answered with status 503` })
  const cutShort = requestJson(server.url, { headers: { Authorization: 'lin_api_3f…' } })
  await expect(cutShort).rejects.toThrow('Copy all of it again.')
  expect(elsewhere.requests).toEqual([])
})

test('no token is sent to a server with an untrusted certificate', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-certificate-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const server = await start(undefined, makeCertificate(folder))
  await expect(requestJson(server.url, { headers: { Token: 'secret' } })).rejects.toThrow(
    /^The certificate of .+ is not trusted/,
  )
  expect(server.requests).toEqual([])
})
