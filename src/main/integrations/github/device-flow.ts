import { setTimeout as sleep } from 'node:timers/promises'

import type { GitHubDeviceCode } from '#shared/github.ts'

import { httpRequest, NetworkError, serviceAddress } from '../../core/http/index.ts'

interface DeviceFlow {
  clientId: string
  scopes: readonly string[]
  /** Called once, with what the person has to type on GitHub's page. */
  onCode: (code: GitHubDeviceCode) => void
  signal: AbortSignal
}

interface CodeAnswer {
  device_code: string
  user_code: string
  verification_uri: string
  expires_in: number
  interval?: number
}

interface TokenAnswer {
  access_token?: string
  error?: string
  interval?: number
}

/** Seconds to add to the interval when GitHub asks to slow down without giving a new one. */
const SLOW_DOWN = 5

/** Lets a person sign in on any device, by typing a code there. Returns the token once they have agreed. */
export async function requestDeviceToken({ clientId, scopes, onCode, signal }: DeviceFlow): Promise<string> {
  const grant = await post<CodeAnswer>('/login/device/code', { client_id: clientId, scope: scopes.join(' ') }, signal)
  const { device_code, user_code, verification_uri, expires_in } = grant
  // GitHub can send a refusal with a successful status.
  if (!device_code) throw refusal(grant)
  let { interval = SLOW_DOWN } = grant
  onCode({ userCode: user_code, verificationUri: verification_uri, expiresIn: expires_in, interval })

  const end = performance.now() + expires_in * 1000
  const grant_type = 'urn:ietf:params:oauth:grant-type:device_code'
  while (performance.now() < end) {
    await sleep(interval * 1000, undefined, { signal })
    const question = { client_id: clientId, device_code, grant_type }
    const answer = await post<TokenAnswer>('/login/oauth/access_token', question, signal).catch(
      (error: unknown): TokenAnswer => {
        // The person is busy in the browser: a lost connection must not end what they are doing.
        if (error instanceof NetworkError) return { error: 'authorization_pending' }
        throw error
      },
    )
    if (answer.access_token) return answer.access_token
    if (answer.error === 'slow_down') interval = answer.interval ?? interval + SLOW_DOWN
    else if (answer.error !== 'authorization_pending') throw refusal(answer)
  }
  throw refusal({ error: 'expired_token' })
}

async function post<T>(path: string, fields: Record<string, string>, signal: AbortSignal): Promise<T> {
  const address = serviceAddress('TOLVAN_GITHUB_SIGN_IN_URL', 'https://github.com') + path
  const headers = { Accept: 'application/json' }
  const response = await httpRequest(address, { method: 'POST', headers, body: new URLSearchParams(fields), signal })
  const answer: unknown = await response.json().catch(() => undefined)
  if (response.ok && answer) return answer as T
  if (response.status >= 500) throw new NetworkError(`GitHub answered with status ${response.status}`, 'EUNAVAILABLE')
  throw refusal(answer, response.status)
}

function refusal(answer: unknown, status?: number): Error {
  const { error, error_description } = (answer ?? {}) as { error?: string; error_description?: string }
  if (error === 'expired_token') return new Error('The code has expired. Connect again to get a new one.')
  return new Error(error_description ?? error ?? `GitHub refused the sign-in (status ${status})`)
}
