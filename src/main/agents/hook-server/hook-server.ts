import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

import { log } from '../../core/log/index.ts'

/** What an agent's hook posted. */
export interface RawHook {
  ptyId: string
  type: string
  body: string
}

export type HookHandler = (hook: RawHook) => Promise<void>

const MAX_BODY_LENGTH = 1_000_000
/** Many more than agents need. The limit keeps other programs from using up Tolvan's file descriptors. */
const MAX_CONNECTIONS = 200
/** Hooks send their data at once, but on a busy machine it can arrive late. */
const SILENT_MS = 20_000

/** Receives what the hooks of agents on this machine post. Requests without the token are refused. */
export class HookServer {
  #server: Server | undefined
  #token = ''

  async start(handler: HookHandler): Promise<void> {
    if (this.#server) return
    this.#token = randomUUID()
    const limits = { headersTimeout: SILENT_MS, connectionsCheckingInterval: SILENT_MS }
    const server = createServer(limits, (request, response) => void this.#serve(request, response, handler))
    server.maxConnections = MAX_CONNECTIONS
    this.#server = server
    try {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject).once('close', resolve)
        server.listen(0, '127.0.0.1', resolve)
      })
    } catch (error) {
      log.error('HookServer: failed to start', { error: String(error) })
      this.#server = undefined
      throw error
    }
    // Without a listener, one connection that cannot be accepted would end the whole program.
    server.on('error', error => log.warn('HookServer: connection failed', { error: String(error) }))
    log.info('HookServer: started', { port: this.getPort() })
  }

  /** Requests that are being answered still get their answer. */
  stop(): void {
    this.#server?.close()
    this.#server = undefined
  }

  /** 0 while the server is not running. */
  getPort(): number {
    return (this.#server?.address() as AddressInfo | null | undefined)?.port ?? 0
  }

  getToken(): string {
    return this.#token
  }

  async #serve(request: IncomingMessage, response: ServerResponse, handler: HookHandler): Promise<void> {
    const status = await this.#handle(request, handler)
    if (status !== undefined) response.writeHead(status).end()
  }

  /** Returns the status to answer with, or undefined when the connection is gone. */
  async #handle(request: IncomingMessage, handler: HookHandler): Promise<number | undefined> {
    if (request.method !== 'POST' || request.url !== '/hook') return 404
    if (request.headers['x-tolvan-token'] !== this.#token) {
      log.warn('HookServer: rejected request with invalid token')
      return 403
    }
    const body = await readBody(request)
    if (body === undefined) return undefined
    const { 'x-tolvan-pty-id': ptyId, 'x-tolvan-event-type': type } = request.headers as Record<string, string>
    if (!ptyId || !type) {
      log.warn('HookServer: malformed request — missing ptyId or type headers')
      return 400
    }
    try {
      await handler({ ptyId, type, body })
      return 200
    } catch (error) {
      log.warn('HookServer: handler error', { error: String(error) })
      return 500
    }
  }
}

/** Returns undefined when the body was incomplete or too long. The connection is closed then. */
async function readBody(request: IncomingMessage): Promise<string | undefined> {
  let body = ''
  try {
    for await (const chunk of request.setEncoding('utf8')) {
      body += chunk as string
      if (body.length > MAX_BODY_LENGTH) {
        request.socket.destroy()
        return undefined
      }
    }
    return body
  } catch {
    return undefined
  }
}
