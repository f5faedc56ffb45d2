import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/**
 * A way to a server that is far away: each piece of data arrives half a round trip later, in both directions. How long
 * something took with and without a delay tells its number of round trips, which is the same on every machine.
 */
export async function startDistance(port: number, roundTripMs = 0) {
  const sockets = new Set<Socket>()
  const distance = { roundTripMs }
  const carry = (from: Socket, to: Socket) => {
    // One after the other, since timers can change the order.
    let turn: Promise<unknown> = Promise.resolve()
    const later = (work: () => void) => {
      const sent = performance.now()
      const travel = async () => {
        // In small steps, since the distance can change meanwhile.
        for (let rest; (rest = sent + distance.roundTripMs / 2 - performance.now()) > 0;) await sleep(Math.min(rest, 5))
        work()
      }
      turn = turn.then(travel)
    }
    from.on('data', data => later(() => to.write(data)))
    from.on('end', () => later(() => to.end()))
    from.on('error', () => to.destroy())
    from.on('close', () => sockets.delete(from))
    sockets.add(from)
  }
  const server = createServer({ noDelay: true, allowHalfOpen: true }, near => {
    const far = connect({ port, host: '127.0.0.1', noDelay: true, allowHalfOpen: true })
    carry(near, far)
    carry(far, near)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    port: (server.address() as AddressInfo).port,
    /** Changes how long the way there and back takes, also for what is already on its way. */
    setRoundTrip(ms: number) {
      distance.roundTripMs = ms
    },
    async close() {
      const closed = once(server, 'close')
      server.close()
      for (const socket of sockets) socket.destroy()
      await closed
    },
  }
}
