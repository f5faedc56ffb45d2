import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

import { log } from '../../core/log/index.ts'
import { keepConnection, LoopbackServer } from '../../core/loopback-server/index.ts'

/** What an agent's hook posted. */
export interface RawHook {
  ptyId: string
  type: string
  body: string
}

export type HookHandler = (hook: RawHook) => Promise<void>

const MAX_BODY_LENGTH = 1_000_000
/** Many more than agents need. */
const MAX_CONNECTIONS = 200

/** Receives what the hooks of agents on this machine post. Requests without the token are refused. */
export class HookServer {
  #server: LoopbackServer | undefined
  #token = ''

  async start(handler: HookHandler): Promise<void> {
    if (this.#server) return
    this.#token = randomUUID()
    this.#server = new LoopbackServer({
      name: 'HookServer',
      maxConnections: MAX_CONNECTIONS,
      answer: async (request, response) => {
        const status = await this.#handle(request, handler)
        if (status !== undefined) response.writeHead(status).end()
      },
    })
    try {
      await this.#server.open()
    } catch (error) {
      log.error('HookServer: failed to start', { error: String(error) })
      this.#server = undefined
      throw error
    }
    log.info('HookServer: started', { port: this.getPort() })
  }

  /** Requests that are being answered still get their answer. */
  stop(): void {
    this.#server?.close()
    this.#server = undefined
  }

  /** 0 while the server is not running. */
  getPort(): number {
    return this.#server?.port ?? 0
  }

  getToken(): string {
    return this.#token
  }

  /** Returns the status to answer with, or undefined when the connection is gone. */
  async #handle(request: IncomingMessage, handler: HookHandler): Promise<number | undefined> {
    if (request.method !== 'POST' || request.url !== '/hook') return 404
    if (request.headers['x-tolvan-token'] !== this.#token) {
      log.warn('HookServer: rejected request with invalid token')
      return 403
    }
    keepConnection(request.socket)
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
