import { createHash, randomBytes } from 'node:crypto'

import { httpRequest } from '../http/index.ts'
import { receiveCode } from './callback-server.ts'

/** How long people may take on the provider's page. */
const TIMEOUT_MS = 300_000

export interface OAuthFlowOptions {
  /** The provider's page, without a query. */
  authorizeUrl: string
  exchangeUrl: string
  /** Where the browser is sent when the sign-in was refused. Without it, the browser shows a line of text. */
  errorRedirectUrl?: string
  extraParams?: Record<string, string>
  timeoutMs?: number
  /** The parameter with the address to which the browser returns. */
  redirectParamName?: string
  /** The field in which the code is exchanged. With any but "code", the state is not sent. */
  exchangeCodeField?: string
  exchangeHeaders?: Record<string, string>
  skipStateValidation?: boolean
  skipStateParam?: boolean
  /** Ends the sign-in, which then throws an "AbortError". */
  signal?: AbortSignal
}

/**
 * Lets the person sign in with the browser, by an authorization code with PKCE. Returns what the provider answers to
 * the code.
 */
export async function executeOAuthFlow(options: OAuthFlowOptions): Promise<Record<string, unknown>> {
  const state = randomBytes(12).toString('base64url')
  const codeVerifier = randomBytes(32).toString('base64url')
  const { timeoutMs = TIMEOUT_MS, errorRedirectUrl, skipStateValidation, signal } = options
  const code = await receiveCode({
    addressFor: callback => authorizeAddress(options, { state, callback, codeVerifier }),
    state: skipStateValidation ? undefined : state,
    errorRedirectUrl,
    timeoutMs,
    signal,
  })
  return exchangeCode(options, { state, code, codeVerifier })
}

function authorizeAddress(
  { authorizeUrl, extraParams, redirectParamName = 'redirect_uri', skipStateParam }: OAuthFlowOptions,
  { state, callback, codeVerifier }: { state: string; callback: string; codeVerifier: string },
): string {
  const query = new URLSearchParams({
    ...(!skipStateParam && { state }),
    [redirectParamName]: callback,
    code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
    code_challenge_method: 'S256',
    ...extraParams,
  })
  return `${authorizeUrl}?${query.toString()}`
}

async function exchangeCode(
  { exchangeUrl, exchangeCodeField = 'code', exchangeHeaders, signal }: OAuthFlowOptions,
  { state, code, codeVerifier }: { state: string; code: string; codeVerifier: string },
): Promise<Record<string, unknown>> {
  const response = await httpRequest(exchangeUrl, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...exchangeHeaders },
    body: JSON.stringify({
      ...(exchangeCodeField === 'code' && { state }),
      [exchangeCodeField]: code,
      code_verifier: codeVerifier,
    }),
    signal,
  })
  const answer = (await response.json().catch(() => null)) as Record<string, unknown> | null
  if (response.ok && answer) return answer
  const reason = answer?.error_description || answer?.error
  throw new Error(typeof reason === 'string' ? reason : `Token exchange failed (${response.status})`)
}
