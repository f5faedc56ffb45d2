import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'

import { Bridge } from './bridge/bridge.ts'
import { servePages } from './page-server.ts'

const host = 'secret.tolvan.localhost'
let folder: string
let server: Awaited<ReturnType<typeof servePages>>
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-pages-'))
  const root = join(folder, 'renderer')
  mkdirSync(join(root, 'assets'), { recursive: true })
  writeFileSync(join(root, 'index.html'), 'the page')
  writeFileSync(join(root, 'assets/ä b.js'), 'a script')
  writeFileSync(join(root, 'empty.css'), '')
  writeFileSync(join(folder, 'renderer-secret'), 'no')
  const bridge = new Bridge()
  server = await servePages(root, host, (upgrade, socket, head) =>
    bridge.accept(upgrade, socket, head, { host, origin: 'x', secret: 'y' }),
  )
})
afterAll(() => {
  server.close()
  rmSync(folder, { recursive: true })
})

function get(path: string, hostHeader = host): Promise<string> {
  return new Promise((resolve, reject) => {
    request({ host: '127.0.0.1', port: server.port, path, headers: { host: hostHeader } }, response => {
      let text = `${response.statusCode} ${response.headers['content-type'] ?? ''} `
      response.on('data', data => (text += String(data))).on('end', () => resolve(text.trim()))
    })
      .on('error', reject)
      .end()
  })
}

test.each([
  ['/', '200 text/html; charset=utf-8 the page'],
  ['/index.html?x#y', '200 text/html; charset=utf-8 the page'],
  ['/settings/general', '200 text/html; charset=utf-8 the page'],
  ['/assets', '200 text/html; charset=utf-8 the page'],
  ['/assets/../assets/%C3%A4%20b.js', '200 text/javascript; charset=utf-8 a script'],
  ['/empty.css', '200 text/css; charset=utf-8'],
  ['/nul%00', '200 text/html; charset=utf-8 the page'],
  ['/%2e%2e%2frenderer-secret', '403'],
  ['/assets/../../renderer-secret', '403'],
  ['/%2e%2e', '403'],
  ['/%zz', '400'],
])('%s is answered with %s', async (path, answer) => {
  expect(await get(path)).toBe(answer)
})

test('idle connections of others keep nobody out, and a connection that knows the host name stays', async () => {
  const own = connect(server.port, '127.0.0.1')
  const send = () => {
    own.write(`GET /index.html HTTP/1.1\r\nHost: ${host}\r\n\r\n`)
    return once(own, 'data')
  }
  await send()
  let isOver = false
  const idle = new Set<Socket>()
  const hold = () => {
    const socket = connect(server.port, '127.0.0.1')
    idle.add(socket)
    socket
      .on('error', () => {})
      .on('close', () => {
        idle.delete(socket)
        if (!isOver) hold()
      })
  }
  onTestFinished(() => {
    isOver = true
    for (const socket of [own, ...idle]) socket.destroy()
  })
  for (let n = 0; n < 250; n++) hold()
  for (let n = 0; n < 20; n++) expect(await get('/')).toContain('the page')
  expect(String(await send())).toContain('the page')
})

test('requests with another host name are refused, and a client that disconnects at once does no harm', async () => {
  expect(await get('/', `127.0.0.1:${server.port}`)).toBe('403')
  for (let round = 0; round < 20; round++) {
    await new Promise<void>(resolve => {
      const socket = connect(server.port, '127.0.0.1', () => {
        socket.write('GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n', () => {
          socket.resetAndDestroy()
          resolve()
        })
      })
    })
  }
  expect(await get('/')).toContain('the page')
})
