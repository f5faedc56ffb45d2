import { pbkdf2 } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

import { expect, onTestFinished, test } from 'vitest'

import { downloadFile, httpRequest } from './index.ts'

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener)
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/page`
}

test('an answer comes as a whole, also without a body', async () => {
  const large = 'x'.repeat(5_000_000)
  const address = await serve((request, response) => {
    if (request.method === 'DELETE') response.writeHead(204).end()
    else response.writeHead(201, { 'x-next': '2' }).end(JSON.stringify({ large }))
  })
  const response = await httpRequest(address)
  expect([response.status, response.headers.get('x-next'), response.url]).toEqual([201, '2', address])
  expect(await response.json()).toEqual({ large })
  expect((await httpRequest(address, { method: 'DELETE' })).status).toBe(204)
})

test('each way to get no answer has a reason that a person can act on', async () => {
  const silent = await serve(() => {})
  const half = await serve((_request, response) => void response.writeHead(200).write('half'))
  const cut = await serve((_request, response) => {
    response.writeHead(200, { 'content-length': '10' }).write('half', () => response.destroy())
  })
  const closed = createServer().listen(0, '127.0.0.1')
  await once(closed, 'listening')
  const { port } = closed.address() as AddressInfo
  await new Promise(resolve => closed.close(resolve))
  const within = { timeoutMs: 200 }
  const late = { code: 'ETIMEDOUT', message: expect.stringContaining('did not answer within 0.2 seconds') }
  await expect(httpRequest(silent, within)).rejects.toMatchObject(late)
  await expect(httpRequest(half, within)).rejects.toMatchObject(late)
  await expect(httpRequest(cut)).rejects.toMatchObject({ name: 'NetworkError' })
  await expect(httpRequest(`http://127.0.0.1:${port}`)).rejects.toMatchObject({ code: 'ECONNREFUSED' })
  await expect(httpRequest('http://nowhere.invalid/')).rejects.toThrow(/nowhere\.invalid could not be found/)

  const gone = new AbortController()
  const abandoned = httpRequest(silent, { signal: gone.signal })
  gone.abort()
  await expect(abandoned).rejects.toMatchObject({ name: 'AbortError' })
})

test('the file of a failed download can be removed at once, however busy the machine is', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-download-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const address = await serve((_request, response) => void response.end('too long'))
  const file = join(folder, 'file')
  // These keep all threads busy that also open files.
  const work = Array.from({ length: 8 }, () => promisify(pbkdf2)('', '', 300_000, 64, 'sha512'))
  await expect(downloadFile(address, file, { size: 1 })).rejects.toThrow('larger')
  rmSync(file, { force: true })
  await Promise.all(work)
  expect(await readdir(folder)).toEqual([])
})
