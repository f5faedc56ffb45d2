import { randomBytes, randomInt } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, RequestListener, Server } from 'node:http'
import type { DatabaseSync } from 'node:sqlite'
import type { Duplex } from 'node:stream'

import { Accounts } from './accounts.ts'
import { openDatabase, renewWebhookTokens, serviceValue, setServiceValue, transaction } from './database.ts'
import { AccountRequests } from './requests.ts'

interface AccountServerOptions {
  /** The service's SQLite file, which is created if it is missing. */
  file: string
  /** Throws if the file is damaged, before the service changes anything in it. */
  check?: (database: DatabaseSync) => void
  /** Creates the server on which the service then listens. */
  createServer: (answer: RequestListener) => Server
  warn: (message: string, details?: unknown) => void
  /** Called for each connection of a program that has the key. */
  keepConnection?: (socket: Duplex) => void
}

export interface AccountServer {
  url: string
  /** Whoever has it may sign in, so it is different in each installation. */
  key: string
  /** Returns tokens for an account without a sign-in, or null if there is no such account. */
  resumeSession(accountId: string): { accessToken: string; refreshToken: string } | null
  dispose(): void
}

/** Enough to find a free port, unless the system allows none. */
const MAX_PORTS = 100

/** The system gives ports above these to anybody who asks for any port. */
const drawPort = () => String(randomInt(10_240, 32_768))

/**
 * Keeps accounts on this computer, for people who have no hosted account service. It speaks as much of the protocol of
 * a hosted one as the program needs.
 */
export async function startAccountServer(options: AccountServerOptions): Promise<AccountServer> {
  const { file, check, createServer, warn, keepConnection } = options
  const database = openDatabase(file, check)
  const key = serviceValue(database, 'key', () => randomBytes(32).toString('base64url'))
  const accounts = new Accounts(database)
  const requests = new AccountRequests(database, accounts, { key, warn, keepConnection })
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
    const lastPort = serviceValue(database, 'port', drawPort)
    const port = await listen(server, lastPort, warn)
    if (port !== lastPort) movePort(database, port)
    // Without a listener, one connection that cannot be accepted would be an unhandled error.
    server.on('error', error => warn('The account service could not accept a connection:', error))
    return { url: `http://127.0.0.1:${port}`, key, resumeSession: id => accounts.resume(id), dispose }
  } catch (error) {
    dispose()
    throw error
  }
}

/**
 * Stores the new port and gives all webhooks new secrets: while the old port belonged to somebody else, they may have
 * received requests with the old ones. The addresses change anyway.
 */
function movePort(database: DatabaseSync, port: string): void {
  transaction(database, () => {
    setServiceValue(database, 'port', port)
    renewWebhookTokens(database)
  })
}

/**
 * Listens on this port, which stays the same because the addresses of webhooks contain it. If another program has it,
 * the service moves to a new one.
 */
async function listen(
  server: Server,
  port: string,
  warn: AccountServerOptions['warn'],
  portsLeft = MAX_PORTS,
): Promise<string> {
  server.listen(Number(port), '127.0.0.1')
  try {
    await once(server, 'listening')
    return port
  } catch (error) {
    // Windows answers "EACCES" for the ports that it keeps for itself.
    const isTaken = ['EADDRINUSE', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')
    if (!isTaken || portsLeft === 0) throw error
    const other = drawPort()
    warn(`Another program uses port ${port}, so the addresses of webhooks now have port ${other}`)
    return listen(server, other, warn, portsLeft - 1)
  }
}
