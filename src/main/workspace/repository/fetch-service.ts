import type { FetchError } from '#shared/git.ts'
import { err, type Result } from '#shared/result.ts'

import { log } from '../../core/log/index.ts'
import type { GitService } from '../git/index.ts'
import { isGitHubSshRemoteUrl, isSshRemoteUrl } from './remotes.ts'

/** Often enough to see what colleagues push, seldom enough to bother neither them nor the remote. */
const DEFAULT_INTERVAL_MS = 120_000

type FetchResult = Result<undefined, FetchError>

/** Keeps a project's remote branches fresh in the background. */
export class GitFetchService {
  readonly #git: Pick<GitService, 'fetch' | 'getRemotes'>
  readonly #hasGitHubToken: () => Promise<boolean>
  readonly #end = new AbortController()
  #timer: NodeJS.Timeout | undefined
  #inFlight: Promise<FetchResult> | undefined

  constructor(git: Pick<GitService, 'fetch' | 'getRemotes'>, hasGitHubToken: () => Promise<boolean>) {
    this.#git = git
    this.#hasGitHubToken = hasGitHubToken
  }

  start(): void {
    void this.#fetchInBackground()
    this.#arm()
  }

  /** For good. A fetch under way ends too: from a remote that never answers, it would outlive the program. */
  stop(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
    this.#end.abort(new Error('The project was closed'))
  }

  /** Fetches at once; the next fetch in the background then has its full time. */
  fetch(): Promise<FetchResult> {
    if (this.#timer) this.#arm()
    return this.#share({ isAsked: true })
  }

  #arm(): void {
    clearInterval(this.#timer)
    this.#timer = setInterval(() => void this.#fetchInBackground(), DEFAULT_INTERVAL_MS)
  }

  async #fetchInBackground(): Promise<void> {
    if (await this.#asksNothing().catch(() => false)) await this.#share({ isAsked: false })
  }

  /** Whoever asks while a fetch runs gets its answer. */
  #share({ isAsked }: { isAsked: boolean }): Promise<FetchResult> {
    this.#inFlight ??= this.#git
      .fetch(undefined, { isAsked, signal: this.#end.signal })
      .catch((error: unknown) => {
        log.warn('GitFetchService: fetch threw unexpectedly', { error: String(error) })
        return err({ type: 'error' as const, message: String(error) })
      })
      .finally(() => {
        this.#inFlight = undefined
      })
    return this.#inFlight
  }

  /** Out of nowhere nobody wants to be asked for a key's password. With a token, GitHub is reached without a key. */
  async #asksNothing(): Promise<boolean> {
    const overSsh = (await this.#git.getRemotes()).filter(({ url }) => isSshRemoteUrl(url))
    if (overSsh.length === 0) return true
    return overSsh.every(({ url }) => isGitHubSshRemoteUrl(url)) && this.#hasGitHubToken()
  }
}
