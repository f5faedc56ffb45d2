import { errorMessage } from '#shared/error-message.ts'
import {
  githubAuthCancelledChannel,
  githubAuthDeviceCodeChannel,
  githubAuthErrorChannel,
  githubAuthSuccessChannel,
  githubTokenRefusedChannel,
} from '#shared/events.ts'
import type { GitHubConnectionStatus, GitHubDeviceCode, GitHubTokenSource, GitHubUser } from '#shared/github.ts'

import { transaction } from '../../core/db/index.ts'
import { events } from '../../core/events/index.ts'
import { HookBus } from '../../core/hooks/index.ts'
import { serviceAddress } from '../../core/http/index.ts'
import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { executeOAuthFlow } from '../../core/oauth/index.ts'
import { encryptedAppSecretsStore } from '../../core/secrets/index.ts'
import { TTLCache } from '../../core/ttl-cache/index.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { createGitHubClient, type GitHubClient } from './client.ts'
import { requestDeviceToken } from './device-flow.ts'
import { extractGhCliToken } from './gh-cli.ts'
import { isTokenRefused } from './github-message.ts'

const TOKEN_SECRET_KEY = 'tolvan-github-token'
/** Without `workflow`, GitHub refuses pushes that change its own workflow files. */
const SCOPES = ['repo', 'read:user', 'read:org', 'workflow']
/** Cached because each git command with a remote needs the token, and finding it may run `gh`. */
const TOKEN_CACHE_MS = 300_000

interface GitHubTokenRecord {
  token: string | null
  source: GitHubTokenSource | null
}
const NO_TOKEN: GitHubTokenRecord = { token: null, source: null }

/** Whom a token belongs to. Without a user, GitHub has refused it or is out of reach. */
type TokenOwner = Pick<GitHubConnectionStatus, 'user' | 'isRefused'>

interface ConnectionHooks {
  /** The person has connected GitHub, or `gh` has another token than before. */
  tokenStored: () => unknown
}

export type GitHubAuthResult = { success: true } | { success: false; error: string }
const CANCELLED: GitHubAuthResult = { success: false, error: 'Auth cancelled' }

/** Owns the one GitHub token of the program, and says whose it is. */
export class GitHubConnectionServiceImpl {
  readonly #hooks = new HookBus<ConnectionHooks>('GitHubConnection')
  readonly #notes = new KV<{ tokenSource: unknown; login: string }>('github')
  readonly #record = new TTLCache<GitHubTokenRecord>(TOKEN_CACHE_MS)
  #client: { token: string; client: Promise<GitHubClient> } | undefined
  /** The latest sign-in, while it runs. */
  #signIn: AbortController | undefined

  readonly on = this.#hooks.on.bind(this.#hooks)

  async getToken(): Promise<string | null> {
    return (await this.resolveTokenRecord()).token
  }

  async isAuthenticated(): Promise<boolean> {
    return (await this.getToken()) !== null
  }

  async getStatus(): Promise<GitHubConnectionStatus> {
    const { token, source } = await this.resolveTokenRecord()
    if (!token) return { authenticated: false, user: null, tokenSource: null }
    return { authenticated: true, tokenSource: source, ...(await this.#findOwner(token)) }
  }

  async getCurrentUser(): Promise<GitHubUser | null> {
    const token = await this.getToken()
    return token ? this.getUserInfo(token) : null
  }

  /** The account of the last sign-in. It stays known while the person is signed out, or GitHub is out of reach. */
  get login(): string | null {
    return this.#notes.get('login')
  }

  /** One client serves all requests that are made with the same token. */
  async getClient(): Promise<GitHubClient> {
    const token = await this.getToken()
    if (!token) throw new Error('GitHub is not connected. Connect it in the settings, under "Integrations".')
    if (this.#client?.token !== token) this.#client = { token, client: this.#createClient(token) }
    return this.#client.client
  }

  async #createClient(token: string): Promise<GitHubClient> {
    const client = await createGitHubClient(token)
    client.hook.error('request', error => {
      if (isTokenRefused(error)) events.emit(githubTokenRefusedChannel)
      throw error
    })
    return client
  }

  /** Also returns null when GitHub rejects the token or is out of reach. */
  async getUserInfo(token: string): Promise<GitHubUser | null> {
    return (await this.#findOwner(token)).user
  }

  async #findOwner(token: string): Promise<TokenOwner> {
    try {
      const { rest } = await createGitHubClient(token)
      const { data, headers } = await rest.users.getAuthenticated()
      const { id, login, name, email, avatar_url } = data
      const user = { id: Number(id), login, name: name ?? '', email: email ?? '', avatar_url }
      if (login !== this.login) this.#notes.set('login', login)
      return { user, ...(!mayReadRepositories(headers['x-oauth-scopes']) && { isRefused: true }) }
    } catch (error) {
      return { user: null, ...(isTokenRefused(error) && { isRefused: true }) }
    }
  }

  async resolveTokenRecord(): Promise<GitHubTokenRecord> {
    try {
      return await this.#record.get(isCurrent => this.#findToken(isCurrent))
    } catch (error) {
      // The failure is not cached, since the person may unlock the keyring at any moment.
      log.warn('Failed to read the GitHub token:', errorMessage(error))
      return NO_TOKEN
    }
  }

  /** Returns the token of the person's own sign-in, or else the current one of `gh`. */
  async #findToken(isCurrent: () => boolean): Promise<GitHubTokenRecord> {
    const stored = await this.#readStored()
    if (stored.token && stored.source !== 'cli') return stored
    const offered = await extractGhCliToken(new LocalExecutionContext())
    if (offered === undefined || offered === stored.token) return stored
    await this.#followCli(offered, isCurrent).catch((error: unknown) =>
      log.warn('Failed to store the token of gh:', errorMessage(error)),
    )
    return offered ? { token: offered, source: 'cli' } : NO_TOKEN
  }

  /** Stores the token of `gh`, unless the person has signed in or out meanwhile. */
  async #followCli(token: string | null, isCurrent: () => boolean): Promise<void> {
    const encrypted = token && (await encryptedAppSecretsStore.encryptSecret(token))
    if (!isCurrent()) return
    this.#write(encrypted, 'cli')
    if (encrypted) this.#hooks._emit('tokenStored')
  }

  async #readStored(): Promise<GitHubTokenRecord> {
    const token = await encryptedAppSecretsStore.getSecret(TOKEN_SECRET_KEY)
    if (!token) return NO_TOKEN
    return { token, source: this.#notes.get('tokenSource') === 'cli' ? 'cli' : 'secure_storage' }
  }

  async storeToken(token: string, source: GitHubTokenSource = 'secure_storage'): Promise<void> {
    const encrypted = await encryptedAppSecretsStore.encryptSecret(token)
    this.#write(encrypted, source)
    this.#record.invalidate()
    this.#hooks._emit('tokenStored')
  }

  logout(): void {
    this.#write(null, 'secure_storage')
    this.#record.invalidate()
  }

  /** Stores the token and its source together, since a token with the source "cli" is deleted when `gh` signs out. */
  #write(encryptedToken: string | null, source: GitHubTokenSource): void {
    transaction(() => {
      if (encryptedToken) {
        encryptedAppSecretsStore.setEncryptedSecret(TOKEN_SECRET_KEY, encryptedToken)
        this.#notes.setOrThrow('tokenSource', source)
      } else {
        encryptedAppSecretsStore.deleteSecret(TOKEN_SECRET_KEY)
        this.#notes.delOrThrow('tokenSource')
      }
    })
  }

  /** Resolves when the person has accepted or refused on GitHub's page. Events report the progress. */
  async startDeviceFlowAuth(): Promise<GitHubAuthResult> {
    const signIn = this.#beginSignIn()
    try {
      const user = await this.#runDeviceFlow(signIn.signal)
      if (user) events.emit(githubAuthSuccessChannel, { user })
      return { success: true }
    } catch (error) {
      if (signIn.signal.aborted) {
        // A replaced sign-in emits no event, since the window would take it for the end of the new one.
        if (this.#signIn === signIn) events.emit(githubAuthCancelledChannel)
        return CANCELLED
      }
      const message = errorMessage(error)
      events.emit(githubAuthErrorChannel, { error: 'device_flow_error', message })
      return { success: false, error: message }
    } finally {
      if (this.#signIn === signIn) this.#signIn = undefined
    }
  }

  /**
   * Signs in on a page of the service at `base`, which is registered at GitHub. The person has to enter no code. They can
   * already cancel while `isOffered` asks the service whether it has this page for them.
   */
  async startOAuthFlow(
    base: string,
    isOffered: () => Promise<boolean>,
  ): Promise<GitHubAuthResult & { user?: GitHubUser }> {
    const signIn = this.#beginSignIn()
    try {
      if (!(await isOffered())) throw new Error('There is no account, or its service is out of reach')
      signIn.signal.throwIfAborted()
      const { accessToken } = await executeOAuthFlow({
        authorizeUrl: `${base}/auth/github`,
        exchangeUrl: serviceAddress('TOLVAN_GITHUB_OAUTH_EXCHANGE_URL', `${base}/auth/github/exchange`),
        errorRedirectUrl: `${base}/auth/error`,
        signal: signIn.signal,
      })
      signIn.signal.throwIfAborted()
      if (typeof accessToken !== 'string' || !accessToken) throw new Error('No access token in response')
      return { success: true, user: (await this.#accept(accessToken, signIn.signal)) ?? undefined }
    } catch (error) {
      if (signIn.signal.aborted) return CANCELLED
      log.warn('GitHub OAuth flow failed:', errorMessage(error))
      return { success: false, error: errorMessage(error) || 'OAuth authentication failed' }
    } finally {
      if (this.#signIn === signIn) this.#signIn = undefined
    }
  }

  /** Replaces an earlier sign-in, which is cancelled. */
  #beginSignIn(): AbortController {
    this.#signIn?.abort()
    this.#signIn = new AbortController()
    return this.#signIn
  }

  async #runDeviceFlow(signal: AbortSignal): Promise<GitHubUser | null> {
    const clientId = process.env.TOLVAN_GITHUB_CLIENT_ID
    if (!clientId) return this.#adoptCliSignIn()
    const onCode = (code: GitHubDeviceCode) => events.emit(githubAuthDeviceCodeChannel, code)
    const token = await requestDeviceToken({ clientId, scopes: SCOPES, onCode, signal })
    signal.throwIfAborted()
    return this.#accept(token, signal)
  }

  /** Stores the token of a sign-in last, since the person can cancel as long as they see no end. */
  async #accept(token: string, signal: AbortSignal): Promise<GitHubUser | null> {
    const user = await this.getUserInfo(token)
    signal.throwIfAborted()
    await this.storeToken(token)
    return user
  }

  /** Reads the sign-in of `gh` again, so that it works at once after the person has followed the advice below. */
  async #adoptCliSignIn(): Promise<GitHubUser | null> {
    this.#record.invalidate()
    for (const find of [() => this.getToken(), () => this.#replaceByCli()]) {
      const token = await find()
      const owner = token ? await this.#findOwner(token) : undefined
      if (owner && !owner.isRefused) return owner.user
    }
    throw new Error(
      'This version has no GitHub sign-in of its own. Run "gh auth login" in a terminal, then connect again. ' +
        'If you do not have "gh" yet, get it from https://cli.github.com',
    )
  }

  /**
   * Replaces a stored token by the one of `gh`, since GitHub may have revoked it, or the keyring has lost its key for
   * good.
   */
  async #replaceByCli(): Promise<string | null> {
    const token = (await extractGhCliToken(new LocalExecutionContext())) ?? null
    if (token) await this.storeToken(token, 'cli')
    return token
  }

  cancelAuth(): void {
    this.#signIn?.abort()
  }
}

/** A token can have been made only to tell who the person is. Fine-grained ones have no scopes. */
function mayReadRepositories(scopes: string | undefined): boolean {
  return !scopes || /(^|, )(public_)?repo(,|$)/.test(scopes)
}

export const githubConnectionService = new GitHubConnectionServiceImpl()

/**
 * Call this for each request, since the person may sign in as somebody else. Without a token it throws an error that
 * says so.
 */
export const getGitHubClient = (): Promise<GitHubClient> => githubConnectionService.getClient()
