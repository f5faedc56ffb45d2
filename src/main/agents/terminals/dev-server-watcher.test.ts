import { createServer, type AddressInfo } from 'node:net'

import { expect, test } from 'vitest'

import { eventually, TestProgram, TestWindow } from '../pty/testing.ts'
import { wireTerminalDevServerWatcher } from './dev-server-watcher.ts'

const LONG = '.'.repeat(4000)

function watched({ probe = false } = {}) {
  const pty = new TestProgram('p:t:a')
  const window = new TestWindow()
  wireTerminalDevServerWatcher({ pty, scopeId: 't', terminalId: 'a', probe }, window.events)
  const news = () => window.on('preview:host:event')
  return { pty, news }
}
const url = (address: string) => ({ type: 'url', taskId: 't', terminalId: 'a', url: address })
const EXIT = { type: 'exit', taskId: 't', terminalId: 'a' }

test.each([
  ['on all interfaces', ['up at http://0.0.0.0:5173/app?x=1 now'], ['http://127.0.0.1:5173/app?x=1']],
  ['in brackets', ['Serving HTTP on 0.0.0.0 port 8000 (http://0.0.0.0:8000/) ...\n'], ['http://127.0.0.1:8000/']],
  ['in quotes', ['open "http://localhost:3000/docs/a.html", please\n'], ['http://localhost:3000/docs/a.html']],
  ['in colours', ['\x1b[36mhttp://localhost:\x1b[1m5173\x1b[22m/\x1b[39m\r\n'], ['http://localhost:5173/']],
  ['cut in its port', ['http://localhost:5', '173\n'], ['http://localhost:5173']],
  ['cut in a colour', ['http://localhost:\x1b[', '1m5173\x1b[m/\n'], ['http://localhost:5173/']],
  [
    'cut in its host, with much around it',
    [LONG, LONG, 'https://loc', 'alhost:8443/ ', LONG],
    ['https://localhost:8443/'],
  ],
  [
    'after another one',
    ['http://localhost:3000 http://localhost:4000\n', 'http://localhost:5000\n'],
    ['http://localhost:3000'],
  ],
  ['on another machine', ['http://192.168.0.7:5173/ https://example.com/\n'], []],
])('a server’s address is found %s', (_, output, addresses) => {
  const { pty, news } = watched()
  output.forEach(pty.print)
  expect(news()).toEqual(addresses.map(url))
})

test('an address at the very end of the output is found after a while, and closed with the program', async () => {
  const { pty, news } = watched()
  pty.print('http://localhost:3000')
  expect(news()).toEqual([])
  await eventually(() => expect(news()).toEqual([url('http://localhost:3000')]))
  pty.end()
  expect(news()).toEqual([url('http://localhost:3000'), EXIT])
})

test('a server that stops in an open terminal is noticed, and found when it starts again', async () => {
  const server = createServer(socket => socket.destroy())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const address = `http://localhost:${(server.address() as AddressInfo).port}/`
  const { pty, news } = watched({ probe: true })
  const asked = new Promise(resolve => server.once('connection', resolve))
  pty.print(`${address}\n`)
  await asked
  server.close()
  await eventually(() => expect(news()).toEqual([url(address), EXIT]))
  pty.print(`${address}\n`)
  expect(news()).toHaveLength(3)
  pty.end()
})
