import { execFile } from 'node:child_process'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { promisify } from 'node:util'

import { expect, onTestFinished, test, vi } from 'vitest'

import { LoopbackServer } from './loopback-server.ts'
import { isFromOtherUser } from './other-users.ts'

test('an answer that fails is reported, and does not stop the server', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const server = new LoopbackServer({
    name: 'Test',
    answer: async ({ url }, response) => {
      if (url === '/half') response.writeHead(200, { 'content-length': 9 }).write('half')
      if (url !== '/') throw new Error(`no answer for ${url}`)
      response.end('whole')
    },
  })
  onTestFinished(() => server.dispose())
  await server.open()
  const ask = async (path: string) => {
    const answer = await fetch(`http://127.0.0.1:${server.port}${path}`)
    return [answer.status, await answer.text()]
  }
  expect(await ask('/none')).toEqual([500, ''])
  await expect(ask('/half')).rejects.toThrow()
  expect(await ask('/')).toEqual([200, 'whole'])
  expect(warn).toHaveBeenCalledTimes(2)
})

test('a server that is closed while it opens is closed', async () => {
  const server = new LoopbackServer({ name: 'Test', answer: async (_, response) => void response.end() })
  const opening = server.open()
  server.close()
  await opening
  expect(server.port).toBe(0)
})

// Only root can start a program as somebody else.
test.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'the requests of other users are told apart, over IPv6 as well',
  async () => {
    const answer = async ({ socket }: IncomingMessage, response: ServerResponse) =>
      void response.end(String(await isFromOtherUser(socket)))
    const server = new LoopbackServer({ name: 'Test', answer })
    onTestFinished(() => server.dispose())
    await server.open()
    const ask = async (host: string, uid: number) => {
      const options = ['--noproxy', '*', '-s', `http://${host}:${server.port}/`]
      return (await promisify(execFile)('curl', options, { uid, cwd: '/' })).stdout
    }
    expect(await Promise.all([ask('127.0.0.1', 0), ask('127.0.0.1', 65_534)])).toEqual(['false', 'true'])
    expect(await ask('[::ffff:127.0.0.1]', 65_534)).toBe('true')
  },
)
