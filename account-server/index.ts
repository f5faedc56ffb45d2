import { randomBytes, randomInt } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, RequestListener, Server } from 'node:http'
import type { Duplex } from 'node:stream'

import { openDatabase, serviceValue, setServiceValue } from './database.ts'
import { AccountRequests } from './requests.ts'

interface AccountServerOptions {
  /** The service's SQLite file, which is created if it is missing. */
  file: string
  /** Creates the server on which the service then listens. */
  createServer: (answer: RequestListener) => Server
  warn: (message: string, details?: unknown) => void
}

export interface AccountServer {
  url: string
  /** Whoever has it may sign in, so it is different in each installation. */
  key: string
  dispose(): void
}

/** The system gives ports above these to anybody who asks for any port. */
const drawPort = () => String(randomInt(10_240, 32_768))

/**
 * Keeps accounts on this computer, for people who have no hosted account service. It speaks as much of the protocol of
 * a hosted one as the program needs.
 */
export async function startAccountServer({ file, createServer, warn }: AccountServerOptions): Promise<AccountServer> {
  const database = openDatabase(file)
  const key = serviceValue(database, 'key', () => randomBytes(32).toString('base64url'))
  const requests = new AccountRequests(database, key, warn)
  const server = createServer((request, response) => void requests.answer(request, response))
  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) =>
    requests.connect(request, socket, head),
  )
  const dispose = () => {
    requests.dispose()
    server.close()
    server.closeAllConnections()
    if (database.isOpen) database.close()
  }
  try {
    const port = await listen(server, serviceValue(database, 'port', drawPort), warn)
    setServiceValue(database, 'port', port)
    // Without a listener, one connection that cannot be accepted would be an unhandled error.
    server.on('error', error => warn('The account service could not accept a connection:', error))
    return { url: `http://127.0.0.1:${port}`, key, dispose }
  } catch (error) {
    dispose()
    throw error
  }
}

/**
 * Listens on this port, which stays the same because the addresses of webhooks contain it. If another program has it,
 * the service moves to a new one.
 */
async function listen(server: Server, port: string, warn: AccountServerOptions['warn']): Promise<string> {
  server.listen(Number(port), '127.0.0.1')
  try {
    await once(server, 'listening')
    return port
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    const other = drawPort()
    warn(`Another program uses port ${port}, so the addresses of webhooks now have port ${other}`)
    return listen(server, other, warn)
  }
}
