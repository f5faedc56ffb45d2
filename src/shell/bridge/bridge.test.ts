/*
 * Tests `Bridge` over a real socket: a local HTTP server hands its upgrades to `accept`, and a
 * `ws` client plays the page. `openPage` records what arrives but holds back the acknowledgements,
 * so a test decides how slow the page is. A ping through `caughtUp` marks the point up to which
 * everything has arrived, which lets a test also assert what was not sent. It needs a "ping"
 * handler, registered beforehand.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'

import { Bridge } from './bridge.ts'
import type { PageMessage, WindowMessage } from './protocol.ts'

/**
 * Serves twice: as the door that `accept` checks against, and as the client's headers, where
 * `host` replaces the address of the local server.
 */
const door = { host: 'tolvan.test', origin: 'http://tolvan.test', secret: 'secret' }
const chunk = 'x'.repeat(10_000)

let bridge: Bridge
let server: Server
beforeEach(async () => {
  bridge = new Bridge()
  server = createServer().on('upgrade', (request, socket, head) => bridge.accept(request, socket, head, door))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => {
  bridge.close()
  server.close()
})

/** The page's side of the bridge. It acknowledges messages only when the test calls for it. */
async function openPage() {
  const { port } = server.address() as AddressInfo
  const socket = new WebSocket(`ws://127.0.0.1:${port}/`, [door.secret], { headers: door })
  const received: WindowMessage[] = []
  const untaken: PageMessage[] = []
  socket.on('message', (data: Buffer) => {
    // The bridge joins messages with line breaks. Splitting there is unambiguous, as JSON escapes
    // line breaks inside strings.
    for (const line of data.toString().split('\n')) {
      const message = JSON.parse(line) as WindowMessage
      received.push(message)
      // The size must be that of the raw line, because the bridge counted the same JSON text as in
      // flight.
      if (message[0] === 'event') untaken.push(['taken', [[message[1], line.length]]])
    }
  })
  await new Promise(resolve => socket.once('open', resolve))
  const send = (message: PageMessage) => socket.send(JSON.stringify(message))
  // `splice(0)` empties the list, so no message is acknowledged twice.
  const takeAll = () => untaken.splice(0).forEach(send)
  const eventsOf = (topic: string) => received.filter(([kind, lane]) => kind === 'event' && lane === topic)
  /** Resolves once everything that the bridge sent before has arrived. */
  const caughtUp = async () => {
    const id = received.length + 1
    send(['invoke', id, 'ping', [], []])
    await vi.waitFor(() => expect(received).toContainEqual(['answer', id, 'pong']))
  }
  return { socket, received, send, takeAll, eventsOf, caughtUp }
}

test('messages of a topic wait in order while the page is slow, and other topics do not wait', async () => {
  bridge.handle('ping', () => 'pong')
  const page = await openPage()
  const drained = vi.fn()
  // Each message has about 10,040 characters. The limit of 393,216 for all topics is passed with
  // the 40th, so about 60 stay queued, roughly 600,000 characters.
  for (let count = 0; count < 100; count++) bridge.send('pty:data', `${count} ${chunk}`, 'slow')
  bridge.send('pty:exit', 'the end', 'slow')
  bridge.whenDrained('slow', drained)
  // The total is used up by now, but this topic has nothing in flight itself and so still has
  // room.
  bridge.send('pty:data', 'echo', 'quick')
  await page.caughtUp()
  expect(page.eventsOf('quick')).toEqual([['event', 'quick', 'pty:data.quick', 'echo']])
  expect(page.eventsOf('slow').length).toBeLessThan(50)
  expect(bridge.backlog('slow')).toBeGreaterThan(500_000)
  expect(drained).not.toHaveBeenCalled()

  await vi.waitFor(() => {
    page.takeAll()
    expect(page.eventsOf('slow')).toHaveLength(101)
  })
  // `parseInt` reads the count before the chunk and gives NaN for "the end", which shows that
  // another event of the same topic kept its place.
  expect(page.eventsOf('slow').map(([, , , data]) => parseInt(String(data)))).toEqual([...Array(100).keys(), NaN])
  expect(bridge.backlog('slow')).toBe(0)
  expect(drained).toHaveBeenCalledTimes(1)
})

test('a new page starts with empty queues, and nobody waits for the old page', async () => {
  bridge.handle('ping', () => 'pong')
  const first = await openPage()
  const drained = vi.fn()
  // Must exceed the limit, about 40 of these messages, since `whenDrained` calls back at once when
  // nothing is queued.
  for (let count = 0; count < 50; count++) bridge.send('pty:data', chunk, 's')
  bridge.whenDrained('s', drained)
  const second = await openPage()
  expect(drained).toHaveBeenCalledTimes(1)
  await vi.waitFor(() => expect(first.socket.readyState).toBe(WebSocket.CLOSED))
  bridge.send('pty:data', 'new', 's')
  await second.caughtUp()
  expect(second.eventsOf('s')).toEqual([['event', 's', 'pty:data.s', 'new']])

  second.socket.close()
  await vi.waitFor(() => {
    bridge.send('pty:data', chunk.repeat(20), 's')
    bridge.send('pty:data', chunk, 's')
    expect(bridge.backlog('s')).toBe(0)
  })
})

test('an undefined answer does not become null', async () => {
  bridge.handle('find', found => found)
  const page = await openPage()
  // The last list names the arguments that were undefined, which JSON can only write as null in an
  // array.
  page.send(['invoke', 1, 'find', [null], [0]])
  page.send(['invoke', 2, 'find', [null], []])
  await vi.waitFor(() => expect(page.received).toHaveLength(2))
  expect(page.received).toEqual(
    expect.arrayContaining([
      ['answer', 1],
      ['answer', 2, null],
    ]),
  )
})

test('requests wait for their handlers, and fail with the error message only', async () => {
  const page = await openPage()
  page.send(['invoke', 1, 'late', ['a', null, 'b'], [1]])
  page.send(['invoke', 2, 'missing', [], []])
  bridge.handle('ping', () => 'pong')
  // Nothing has been received yet, so the ping takes id 1 as well. Its answer comes first because
  // the other two requests are held until `open`, hence `slice(1)` below.
  await page.caughtUp()
  const late = vi.fn(() => Promise.reject(Object.assign(new Error('no such task'), { secret: 1 })))
  bridge.handle('late', late)
  bridge.open()
  await vi.waitFor(() => expect(page.received).toHaveLength(3))
  expect(late.mock.calls).toEqual([['a', undefined, 'b']])
  expect(page.received.slice(1)).toEqual(
    expect.arrayContaining([
      ['failure', 1, 'no such task'],
      ['failure', 2, 'No handler registered for "missing"'],
    ]),
  )
})
