import { EventEmitter, once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'

export interface ServiceRequest {
  method: string
  /** With its query. */
  path: string
  headers: IncomingHttpHeaders
  body: unknown
  /** Fulfils when the caller gives up before it has its answer. */
  abandoned: Promise<void>
}

interface ServiceReply {
  status?: number
  body?: unknown
}
/** "cut" ends the line without a reply. A promise keeps the caller waiting, for ever if it never settles. */
export type ServiceAnswer = ServiceReply | 'cut' | Promise<ServiceReply | 'cut'>

/** Stands in for an outside service that speaks JSON over HTTP: it keeps what it is sent and answers as it is told. */
export async function startHttpService() {
  const requests: ServiceRequest[] = []
  const answers = new Map<string, (request: ServiceRequest) => ServiceAnswer>()
  const arrivals = new EventEmitter()

  const handle = async (incoming: IncomingMessage, outgoing: ServerResponse) => {
    const abandoned = new Promise<void>(resolve =>
      outgoing.once('close', () => {
        if (!outgoing.writableFinished) resolve()
      }),
    )
    const { method = '', url: path = '', headers } = incoming
    const request = { method, path, headers, body: await json(incoming).catch(() => undefined), abandoned }
    requests.push(request)
    arrivals.emit('request')
    const answer = (await answers.get(path)?.(request)) ?? {}
    if (answer === 'cut') {
      incoming.socket.destroy()
      return
    }
    outgoing.writeHead(answer.status ?? 200, { 'Content-Type': 'application/json' })
    outgoing.end(JSON.stringify(answer.body ?? {}))
  }
  const server = createServer((incoming, outgoing) => void handle(incoming, outgoing))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** What a path answers from now on; until then it is 200 and an empty object. */
    answer(path: string, answer: (request: ServiceRequest) => ServiceAnswer) {
      answers.set(path, answer)
    },
    /** The first request that matches, as soon as it is there. */
    async request(matches: (request: ServiceRequest) => boolean): Promise<ServiceRequest> {
      for (;;) {
        const found = requests.find(matches)
        if (found) return found
        await once(arrivals, 'request')
      }
    },
    async close() {
      const closed = once(server, 'close')
      server.close()
      server.closeAllConnections()
      await closed
    },
  }
}
