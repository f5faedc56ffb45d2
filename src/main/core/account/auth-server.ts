import { TOLVAN_ACCOUNT_KEY, TOLVAN_ACCOUNT_URL } from '../env/index.ts'
import { httpRequest, type HttpRequest } from '../http/index.ts'

interface AuthServer {
  baseUrl: string
  /** Every request carries it. It does not say who is signed in. */
  anonKey: string
}

/** Without a hosted service, this program keeps the accounts itself, and no other computer reaches them. */
export const hasHostedAccounts = Boolean(TOLVAN_ACCOUNT_URL)

let server: AuthServer | Error = TOLVAN_ACCOUNT_URL
  ? { baseUrl: TOLVAN_ACCOUNT_URL.replace(/\/+$/, ''), anonKey: TOLVAN_ACCOUNT_KEY ?? '' }
  : new Error('The account service of this computer has not started yet')

/** For the start, when this program has begun to serve the accounts, or cannot. */
export function setAuthServer(started: AuthServer | Error): void {
  server = started
}

/** Where the accounts are kept. Throws the reason if they cannot be reached. */
export function authServer(): AuthServer {
  if (server instanceof Error) throw server
  return server
}

/** Sends a request to the part of the service that is about sessions, such as "user". */
export function requestAuth(path: string, { headers, ...request }: HttpRequest = {}): Promise<Response> {
  const { baseUrl, anonKey } = authServer()
  const all = new Headers(headers)
  all.set('apikey', anonKey)
  return httpRequest(`${baseUrl}/auth/v1/${path}`, { ...request, headers: all })
}
