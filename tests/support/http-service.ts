import { EventEmitter, once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

export interface ServiceRequest {
  method: string
  /** With its query. */
  path: string
  headers: IncomingHttpHeaders
  body: unknown
  /** Fulfils when the caller gives up before it has its answer. */
  abandoned: Promise<void>
}

export interface ServiceReply {
  status?: number
  headers?: Record<string, string>
  /** Sent as JSON. */
  body?: unknown
  /** Sent as it is, in place of a body. */
  text?: string
}
/** "cut" ends the line without a reply. A promise keeps the caller waiting, for ever if it never settles. */
export type ServiceAnswer = ServiceReply | 'cut' | Promise<ServiceReply | 'cut'>

/**
 * Stands in for an outside service that speaks JSON over HTTP: it keeps what it is sent and answers as it is told. A
 * service with a life of its own answers by `respond` wherever a test says nothing else. With a certificate it speaks
 * HTTPS.
 */
export async function startHttpService(
  respond?: (request: ServiceRequest) => ServiceAnswer,
  certificate?: { key: string; cert: string },
) {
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
    const request = { method, path, headers, body: parseBody(await text(incoming), headers), abandoned }
    requests.push(request)
    arrivals.emit('request')
    const answer = (await (answers.get(path) ?? respond)?.(request)) ?? {}
    if (answer === 'cut') {
      incoming.socket.destroy()
      return
    }
    outgoing.writeHead(answer.status ?? 200, { 'Content-Type': 'application/json', ...answer.headers })
    outgoing.end(answer.text ?? JSON.stringify(answer.body ?? {}))
  }
  const listener = (incoming: IncomingMessage, outgoing: ServerResponse) => void handle(incoming, outgoing)
  const server = certificate ? createSecureServer(certificate, listener) : createServer(listener)
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')

  return {
    url: `http${certificate ? 's' : ''}://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** All that came, in that order. */
    requests: requests as readonly ServiceRequest[],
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

function parseBody(body: string, headers: IncomingHttpHeaders): unknown {
  if (headers['content-type']?.includes('form-urlencoded')) return Object.fromEntries(new URLSearchParams(body))
  return body === '' ? undefined : JSON.parse(body)
}
