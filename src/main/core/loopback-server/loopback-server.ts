import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

import { createLimitedServer } from '../../../shell/index.ts'
import { log } from '../log/index.ts'

interface LoopbackServerOptions {
  /** Begins each message in the log. */
  name: string
  /**
   * Must check who asks, since every program on this machine can, and should call `keepConnection` for those who know a
   * secret. If it throws, the answer is 500.
   */
  answer: (request: IncomingMessage, response: ServerResponse) => Promise<void>
  maxConnections?: number
}

/** An HTTP server on a free port of 127.0.0.1, for the browser and the agents on this machine. It is opened once. */
export class LoopbackServer {
  readonly #name: string
  readonly #server: Server

  constructor({ name, answer, maxConnections = 100 }: LoopbackServerOptions) {
    this.#name = name
    this.#server = createLimitedServer(createServer, maxConnections, (request, response) => {
      answer(request, response).catch((error: unknown) => {
        log.warn(`${name}: request failed`, { error: String(error) })
        if (response.headersSent) response.destroy()
        else response.writeHead(500).end()
      })
    })
  }

  /** Resolves when the server has its port, or has been closed. */
  async open(): Promise<void> {
    const server = this.#server
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject).once('close', resolve)
      server.listen(0, '127.0.0.1', resolve)
    })
    // Without a listener, one connection that cannot be accepted would be an unhandled error.
    server.on('error', error => log.warn(`${this.#name}: connection failed`, { error: String(error) }))
  }

  /** 0 while the server is not open. */
  get port(): number {
    return (this.#server.address() as AddressInfo | null)?.port ?? 0
  }

  /** Requests that are being answered still get their answer. */
  close(): void {
    this.#server.close()
  }

  /** Also cuts the connections that are in use. */
  dispose(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }
}
