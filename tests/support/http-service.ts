import { EventEmitter, once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

export interface ServiceRequest {
  method: string
  /** The path with its query. */
  path: string
  headers: IncomingHttpHeaders
  body: unknown
  /** Resolves when the caller gives up before it has its answer. */
  abandoned: Promise<void>
}

export interface ServiceReply {
  status?: number
  headers?: Record<string, string>
  /** Sent as JSON. */
  body?: unknown
  /** Sent as it is, instead of `body`. */
  text?: string | Uint8Array
}
export interface Certificate {
  key: string
  cert: string
}
/** "cut" closes the connection without a reply. A promise makes the caller wait, for ever if it never settles. */
export type ServiceAnswer = ServiceReply | 'cut' | Promise<ServiceReply | 'cut'>

/**
 * Replaces an outside service that uses JSON over HTTP. It records all requests, and answers as the test says, or else
 * by `respond`. With a certificate it uses HTTPS. By default it takes a free port.
 */
export async function startHttpService(
  respond?: (request: ServiceRequest) => ServiceAnswer,
  certificate?: Certificate,
  port = 0,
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
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')

  return {
    url: `http${certificate ? 's' : ''}://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** All requests, in the order in which they arrived. */
    requests: requests as readonly ServiceRequest[],
    /** Sets the answer for a path. The default is status 200 with an empty object. */
    answer(path: string, answer: (request: ServiceRequest) => ServiceAnswer) {
      answers.set(path, answer)
    },
    /** Waits for a matching request and returns the first one. */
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
  if (body === '') return undefined
  try {
    return JSON.parse(body)
  } catch {
    return body
  }
}
