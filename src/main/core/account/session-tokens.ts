import { requestAuth, type Tokens } from './auth-server.ts'
import { AccountCredentialStore } from './credential-store.ts'
import { expiresWithin } from './jwt.ts'

/** Open channels ask for the token every 25 s, and need one that is good until they ask again. */
const RENEW_BEFORE_MS = 60_000

/**
 * Owns the tokens of whoever is signed in, and renews them. All other code asks for an access token each time it needs
 * one, and keeps none.
 */
export class SessionTokens {
  readonly #store = new AccountCredentialStore()
  /** Undefined until the stored tokens have been read. Each renewal is a new object. */
  #tokens: Tokens | null | undefined
  #renewal: { of: Tokens; tokens: Promise<Tokens> } | undefined
  readonly #onRefused: () => void

  /** `onRefused` is called when the session can't be renewed any more, so that the person has to sign in again. */
  constructor(onRefused: () => void) {
    this.#onRefused = onRefused
  }

  /** Returns null while nobody is signed in. */
  async read(): Promise<Tokens | null> {
    if (this.#tokens !== undefined) return this.#tokens
    const stored = await this.#store.get()
    // Somebody may have signed in or out meanwhile.
    if (this.#tokens === undefined) this.#tokens = stored
    return this.#tokens
  }

  isCurrent(tokens: Tokens): boolean {
    return this.#tokens === tokens
  }

  async start(tokens: Tokens): Promise<void> {
    this.#tokens = tokens
    await this.#store.set(tokens, () => this.isCurrent(tokens))
  }

  /** A renewal that is on its way changes nothing any more. */
  end(): void {
    this.#tokens = null
    this.#store.clear()
  }

  /** Returns tokens that are still good. With `renew`, they are new ones, if the session can be renewed. */
  async fresh({ renew = false } = {}): Promise<Tokens> {
    const tokens = await this.read()
    if (!tokens) throw new Error('Not authenticated — no Supabase session token')
    if (!tokens.refreshToken || !(renew || expiresWithin(tokens.accessToken, RENEW_BEFORE_MS))) return tokens
    // The service may accept a refresh token only once, so all callers share one request.
    if (this.#renewal?.of !== tokens) {
      const renewal = { of: tokens, tokens: this.#renew(tokens, tokens.refreshToken) }
      this.#renewal = renewal
      renewal.tokens.catch(() => {
        if (this.#renewal === renewal) this.#renewal = undefined
      })
    }
    return this.#renewal.tokens
  }

  async #renew(old: Tokens, refreshToken: string): Promise<Tokens> {
    const response = await requestAuth('token?grant_type=refresh_token', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ refresh_token: refreshToken }),
    })
    const answer = (await response.json().catch(() => ({}))) as Record<string, string | undefined>
    if (!this.isCurrent(old)) throw new Error('The session has ended')
    if (response.ok && answer.access_token) {
      const tokens = { accessToken: answer.access_token, refreshToken: answer.refresh_token ?? refreshToken }
      await this.start(tokens)
      return tokens
    }
    const reason = answer.error_description ?? answer.msg ?? answer.message ?? `status ${response.status}`
    // Any other status says nothing about the session, for example when the service is overloaded.
    if (response.status === 400 || response.status === 403) this.#onRefused()
    throw new Error(`Supabase session invalid: ${reason}`)
  }
}
