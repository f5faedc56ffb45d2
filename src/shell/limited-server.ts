import type { createServer, RequestListener, Server } from 'node:http'

/** Requests are sent at once, but on a busy machine they can arrive late. */
const SILENT_MS = 20_000

/**
 * Creates an HTTP server for a loopback port. Every program on this machine can connect to it, so the limits keep others
 * from using up the file descriptors of this one. `create` is `createServer` of `node:http`, which takes long to load:
 * the caller decides when.
 */
export function createLimitedServer(
  create: typeof createServer,
  maxConnections: number,
  answer: RequestListener,
): Server {
  const server = create({ headersTimeout: SILENT_MS, connectionsCheckingInterval: SILENT_MS }, answer)
  server.maxConnections = maxConnections
  return server
}
