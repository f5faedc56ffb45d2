import type { AccountSession, AccountUser } from '#shared/account.ts'
import { errorMessage } from '#shared/error-message.ts'

import { TOLVAN_WEBSITE_URL } from '../env/index.ts'
import { HookBus } from '../hooks/index.ts'
import { log } from '../log/index.ts'
import { executeOAuthFlow } from '../oauth/index.ts'
import { shell } from '../shell/index.ts'
import { authServer, hasHostedAccounts, requestAuth } from './auth-server.ts'
import { HostedClient } from './hosted-client.ts'
import { userIdOf } from './jwt.ts'
import { readProfile, storeProfile, updateProfile } from './profile.ts'
import { SessionTokens } from './session-tokens.ts'

/** The person is waiting for an answer of these requests, and a service that is out of reach ends no session. */
const CHECK_MS = 3000

interface AccountHooks {
  /** After a sign-in, and at the start when somebody is signed in. */
  accountChanged: (username: string, userId: string, email: string) => unknown
  /** After each sign-out. */
  accountCleared: () => unknown
  /** The service no longer accepts the session, so the person was signed out. */
  sessionExpired: () => unknown
  /** It is now known whether the account has finished its first start. */
  sessionRefreshed: () => unknown
}

/** The answer to the code of a sign-in. */
interface SignInAnswer {
  access_token?: string
  refresh_token?: string
  user?: {
    id: string
    email?: string
    user_metadata?: { user_name?: string; full_name?: string; avatar_url?: string }
  }
}

/** The person's account: who is signed in, and what the account service stores about them. */
export class TolvanAccountService {
  readonly #hooks = new HookBus<AccountHooks>('TolvanAccountService')
  readonly #tokens = new SessionTokens(() => this.#expire())
  #client: Promise<HostedClient> | undefined
  #signingIn: AbortController | undefined

  readonly on = this.#hooks.on.bind(this.#hooks)

  async getSession(): Promise<AccountSession> {
    const isSignedIn = (await this.#tokens.read()) !== null
    const profile = readProfile()
    const hasAccount = profile?.hasAccount === true
    return {
      user: profile && hasAccount && isSignedIn ? userOf(profile) : null,
      isSignedIn: hasAccount && isSignedIn,
      hasAccount,
      onboardingCompleted: Boolean(profile?.onboardingCompletedAt),
    }
  }

  /** For the start: tells everybody who is signed in. */
  async loadSessionToken(): Promise<void> {
    const { user } = await this.getSession()
    if (!user) return
    this.#hooks._emit('accountChanged', user.username, user.userId, user.email)
    await this.#refreshProfile(user.userId)
  }

  /**
   * Resolves when the person has finished on the sign-in page. A later sign-in cancels an earlier one. Without a
   * provider it is the same as last time, since another one could lead to another account.
   */
  async signIn(provider = readProfile()?.provider ?? 'github'): Promise<{ user: AccountUser }> {
    this.#signingIn?.abort()
    const attempt = new AbortController()
    this.#signingIn = attempt
    const answer = await this.#askToSignIn(provider, attempt.signal)
    attempt.signal.throwIfAborted()
    const { access_token: accessToken, refresh_token: refreshToken = null, user: answeredUser } = answer
    if (!accessToken || !answeredUser) throw new Error('Invalid sign-in response: missing access_token or user')

    const { id, email = '', user_metadata: details = {} } = answeredUser
    const username = details.user_name || details.full_name || email
    const user = { userId: id, username, avatarUrl: details.avatar_url ?? '', email }
    // First ends the former session, so that nobody is ever signed in with the profile of somebody else.
    this.#forgetClient()
    this.#tokens.end()
    storeProfile({ hasAccount: true, ...user, provider, lastValidated: new Date().toISOString() })
    await this.#tokens.start({ accessToken, refreshToken })

    this.#hooks._emit('accountChanged', username, id, email)
    if (TOLVAN_WEBSITE_URL) {
      const query = new URLSearchParams({ user_id: id, email, provider })
      shell.openExternal(`${TOLVAN_WEBSITE_URL}/auth/success?${query.toString()}`).catch(() => {})
    }
    void this.#refreshProfile(id)
    return { user }
  }

  #askToSignIn(provider: string, signal: AbortSignal): Promise<SignInAnswer> {
    const { baseUrl, anonKey } = authServer()
    // On this computer, a name is all that leads to an account. The page itself must not tell it, since everybody on
    // this machine can open the page.
    const name = hasHostedAccounts ? undefined : readProfile()?.username
    const scopes = provider === 'github' ? 'read:user user:email' : 'email profile'
    return executeOAuthFlow({
      authorizeUrl: `${baseUrl}/auth/v1/authorize`,
      exchangeUrl: `${baseUrl}/auth/v1/token?grant_type=pkce`,
      errorRedirectUrl: TOLVAN_WEBSITE_URL || undefined,
      extraParams: { ...(provider && { provider, scopes }), ...(name && { name }) },
      timeoutMs: Number(process.env.TOLVAN_AUTH_TIMEOUT_MS) || undefined,
      redirectParamName: 'redirect_to',
      exchangeCodeField: 'auth_code',
      exchangeHeaders: { apikey: anonKey },
      // The service sends no state back. The code is only good with this program's verifier.
      skipStateValidation: true,
      skipStateParam: true,
      signal,
    })
  }

  signOut(): void {
    this.#forgetClient()
    this.#tokens.end()
    this.#hooks._emit('accountCleared')
  }

  #expire(): void {
    this.signOut()
    this.#hooks._emit('sessionExpired')
  }

  #forgetClient(): void {
    this.#client?.then(
      client => client.dispose(),
      () => {},
    )
    this.#client = undefined
  }

  /** One client serves everybody until the person signs out. Its channels then close. */
  async getSupabaseClient(): Promise<HostedClient> {
    await this.#tokens.fresh()
    return (this.#client ??= this.#createClient())
  }

  #createClient(): Promise<HostedClient> {
    const client = HostedClient.create(async () => {
      if (this.#client !== client) throw new Error('Signed out')
      return (await this.#tokens.fresh()).accessToken
    })
    client.catch(() => {
      if (this.#client === client) this.#client = undefined
    })
    return client
  }

  async getAuthenticatedUserId(): Promise<string> {
    const tokens = await this.#tokens.read()
    if (!tokens) throw new Error('Not authenticated — no session token')
    return userIdOf(tokens.accessToken)
  }

  /** For an agent on another machine, which signs in with the same session. */
  async getSupabaseSessionForAgent(): Promise<{ accessToken: string; refreshToken: string }> {
    const { accessToken, refreshToken } = await this.#tokens.fresh()
    if (!refreshToken) throw new Error('No refresh token stored — please sign out and sign in again')
    return { accessToken, refreshToken }
  }

  /** Sends a query to the service's tables, which must throw the service's errors. */
  ask<T>(query: (client: HostedClient) => PromiseLike<T>): Promise<T> {
    return this.withAuthRetry(async () => query(await this.getSupabaseClient()))
  }

  /**
   * Runs `call`, which must throw the errors of the service. If the service takes the session for expired, it is
   * renewed and `call` runs again. If that does not help, the person is signed out.
   */
  async withAuthRetry<T>(call: () => Promise<T>): Promise<T> {
    try {
      return await call()
    } catch (error) {
      if (!isAuthError(error)) throw error
    }
    const tokens = await this.#tokens.fresh({ renew: true })
    try {
      return await call()
    } catch (error) {
      if (isAuthError(error) && this.#tokens.isCurrent(tokens)) {
        log.warn('TolvanAccountService: auth error persists after retry — signing out')
        this.#expire()
      }
      throw error
    }
  }

  /** Returns false if the service refuses the session, which then ends. */
  async validateSession(): Promise<boolean> {
    if (!(await this.#tokens.read())) return false
    try {
      const tokens = await this.#tokens.fresh()
      const headers = { Authorization: `Bearer ${tokens.accessToken}` }
      const { status, ok } = await requestAuth('user', { headers, timeoutMs: CHECK_MS })
      if ((status === 401 || status === 403) && this.#tokens.isCurrent(tokens)) this.#expire()
      if (ok) updateProfile(userIdOf(tokens.accessToken), { lastValidated: new Date().toISOString() })
    } catch (error) {
      log.debug('The session could not be checked:', errorMessage(error))
    }
    return (await this.#tokens.read()) !== null
  }

  async checkServerHealth(): Promise<boolean> {
    try {
      return (await requestAuth('', { timeoutMs: CHECK_MS })).ok
    } catch {
      return false
    }
  }

  /** Keeps on this computer when the account has finished its first start, or null if it has not. */
  noteOnboarding(userId: string, onboardingCompletedAt: string | null): void {
    if (updateProfile(userId, { onboardingCompletedAt })) this.#hooks._emit('sessionRefreshed')
  }

  /** Reads whether the account has finished its first start, maybe on another computer. */
  async #refreshProfile(userId: string): Promise<void> {
    try {
      const client = await this.getSupabaseClient()
      const row = await client
        .from('profiles')
        .select('onboarding_completed_at')
        .eq('id', userId)
        .single()
        .throwOnError()
      this.noteOnboarding(userId, row.data.onboarding_completed_at)
    } catch (error) {
      // Nobody misses it after a sign-out.
      if (await this.#tokens.read()) log.warn('TolvanAccountService: profiles query error', errorMessage(error))
    }
  }
}

function userOf({ userId, username, avatarUrl, email }: AccountUser): AccountUser {
  return { userId, username, avatarUrl, email }
}

function isAuthError(error: unknown): boolean {
  return /JWT expired|not_authorized|Invalid JWT/.test(errorMessage(error))
}

export const tolvanAccountService = new TolvanAccountService()
