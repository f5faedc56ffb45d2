import { TOLVAN_ACCOUNT_KEY, TOLVAN_ACCOUNT_URL } from '../env/index.ts'
import { httpRequest, type HttpRequest } from '../http/index.ts'

export interface Tokens {
  accessToken: string
  /** Renews the access token. Without it, the session ends after about an hour. */
  refreshToken: string | null
}

interface AuthServer {
  baseUrl: string
  /** Every request carries it. It does not say who is signed in. */
  anonKey: string
  /**
   * Returns tokens without a sign-in, or null if the account is gone. Only the service of this computer does that. So no
   * token has to be stored for it, which would need a keyring.
   */
  resumeSession?: (userId: string) => Tokens | null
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

/** Continues the session of somebody who is still signed in to the service of this computer. */
export function resumeSession(userId: string): Tokens | null {
  // While the service cannot start, the person stays signed in, as without a network.
  if (server instanceof Error) return { accessToken: '', refreshToken: null }
  return server.resumeSession?.(userId) ?? null
}

/** Sends a request to the part of the service that is about sessions, such as "user". */
export function requestAuth(path: string, { headers, ...request }: HttpRequest = {}): Promise<Response> {
  const { baseUrl, anonKey } = authServer()
  const all = new Headers(headers)
  all.set('apikey', anonKey)
  return httpRequest(`${baseUrl}/auth/v1/${path}`, { ...request, headers: all })
}
