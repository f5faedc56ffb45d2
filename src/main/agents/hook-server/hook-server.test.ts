import { once } from 'node:events'
import { Agent, request, type RequestOptions } from 'node:http'
import { connect } from 'node:net'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { HookServer, type RawHook } from './hook-server.ts'

const server = new HookServer()
const handler = vi.fn<(hook: RawHook) => Promise<void>>()

beforeEach(async () => {
  handler.mockReset().mockResolvedValue()
  await server.start(handler)
})
afterEach(() => server.stop())

const valid = () => ({
  'x-tolvan-token': server.getToken(),
  'X-TOLVAN-PTY-ID': 'claude-conv-1',
  'X-Tolvan-Event-Type': 'stop',
})

/** Returns the status, or "cut" when the connection ends without one. */
async function post(body = '', options: RequestOptions = {}): Promise<number | 'cut'> {
  const sent = request({ method: 'POST', path: '/hook', port: server.getPort(), headers: valid(), ...options })
  sent.end(body)
  try {
    const [answer] = await once(sent, 'response')
    answer.resume()
    await once(answer, 'end')
    return answer.statusCode
  } catch {
    return 'cut'
  }
}

test('a hook reaches the handler whole', async () => {
  const body = JSON.stringify({ message: 'ä'.repeat(100_000) })
  expect(await post(body)).toBe(200)
  expect(handler.mock.calls).toEqual([[{ ptyId: 'claude-conv-1', type: 'stop', body }]])
  expect(await post('a'.repeat(1_000_000))).toBe(200)
})

test.each<[string, number | 'cut', () => [body?: string, options?: RequestOptions]]>([
  ['another method', 404, () => ['', { method: 'GET' }]],
  ['another path', 404, () => ['', { path: '/hook?' }]],
  ['a wrong token', 403, () => ['{}', { headers: { ...valid(), 'x-tolvan-token': 'x' } }]],
  ['no token', 403, () => ['x'.repeat(2_000_000), { headers: {} }]],
  ['no type', 400, () => ['{}', { headers: { ...valid(), 'X-Tolvan-Event-Type': '' } }]],
  ['a body that is too long', 'cut', () => ['a'.repeat(1_000_001)]],
])('%s is answered with %s', async (_, status, make) => {
  if (status === 403) expectLogged(/HookServer: rejected request with invalid token/)
  if (status === 400) expectLogged(/HookServer: malformed request/)
  expect(await post(...make())).toBe(status)
  expect(handler).not.toHaveBeenCalled()
})

test('neither a failing handler, nor an incomplete body, nor invalid HTTP stops the server', async () => {
  expectLogged(/HookServer: handler error/)
  handler.mockRejectedValueOnce(new Error('no such conversation'))
  expect(await post()).toBe(500)
  const headers = Object.entries(valid()).map(([name, value]) => `${name}: ${value}\r\n`)
  for (const text of [
    `POST /hook HTTP/1.1\r\nHost: x\r\n${headers.join('')}Content-Length: 9\r\n\r\n{`,
    '\0\r\n\r\n',
  ]) {
    const socket = connect(server.getPort(), '127.0.0.1')
    socket.write(text, () => socket.resetAndDestroy())
    await once(socket, 'close')
  }
  expect(await post()).toBe(200)
  expect(handler).toHaveBeenCalledTimes(2)
})

test('a thousand hooks at once are all answered', async () => {
  const answers = await Promise.all(Array.from({ length: 1000 }, () => post('{}', { agent: new Agent() })))
  expect(new Set(answers)).toEqual(new Set([200]))
  expect(handler).toHaveBeenCalledTimes(1000)
})

test('it can be restarted with another token, and still answers requests from before it stopped', async () => {
  expectLogged(/HookServer: rejected request with invalid token/)
  const [port, token] = [server.getPort(), server.getToken()]
  await server.start(handler)
  expect(server.getPort()).toBe(port)

  let finish = () => {}
  handler.mockReturnValueOnce(new Promise(resolve => (finish = resolve)))
  const answer = post()
  await vi.waitFor(() => expect(handler).toHaveBeenCalled())
  server.stop()
  expect(server.getPort()).toBe(0)
  finish()
  expect(await answer).toBe(200)

  await server.start(handler)
  expect(await post('', { headers: { ...valid(), 'x-tolvan-token': token } })).toBe(403)
  expect(await post()).toBe(200)
})
