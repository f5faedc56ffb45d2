import { makeAutoObservable, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'
import { githubAuthDeviceCodeChannel } from '#shared/events.ts'
import type { GitHubConnectionStatus, GitHubDeviceCode, GitHubUser } from '#shared/github.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'

/** Time to read what happens next, before the browser comes in front. */
const OPEN_AFTER_MS = 3000

/** Moments are in milliseconds since 1970. */
interface ShownCode extends GitHubDeviceCode {
  expiresAt: number
}

type Step = { phase: 'waiting' } | { phase: 'done'; user: GitHubUser | null } | { phase: 'failed'; message: string }

/** A sign-in to GitHub: this program gets a code, and the person types it on GitHub's page. */
class GithubSignIn {
  /** Null when nobody signs in. */
  step: Step | null = null
  code: ShownCode | null = null
  /** The code went into the clipboard by itself. */
  isCodeCopied = false
  /** When GitHub's page opens by itself; null once it has. */
  opensAt: number | null = null
  /** Counts the attempts, so that one that was left says nothing any more. */
  #attempt = 0
  #opening: ReturnType<typeof setTimeout> | undefined

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true })
  }

  /** `readStatus` asks anew who is signed in. Says whether it succeeded. */
  async start(readStatus: () => Promise<GitHubConnectionStatus>): Promise<boolean> {
    this.#reset({ phase: 'waiting' })
    const attempt = this.#attempt
    const isCurrent = () => attempt === this.#attempt
    const stopListening = events.on(githubAuthDeviceCodeChannel, code => isCurrent() && this.#showCode(code))
    try {
      // Its answer is the end, also where no event comes: for a person who has signed in elsewhere meanwhile, say.
      const result = await rpc.github.auth()
      if (!result.success) throw new Error(result.error)
      const { user } = await readStatus()
      if (isCurrent()) this.#reset({ phase: 'done', user })
      return true
    } catch (error) {
      if (isCurrent()) this.#reset({ phase: 'failed', message: errorMessage(error) })
      return false
    } finally {
      stopListening()
    }
  }

  openGitHub(): void {
    clearTimeout(this.#opening)
    this.opensAt = null
    if (this.code) void rpc.app.openExternal(this.code.verificationUri)
  }

  /** Says whether there was anything left to end. */
  leave(): boolean {
    const isUnderWay = this.step?.phase === 'waiting'
    this.#reset(null)
    if (isUnderWay) rpc.github.authCancel().catch(() => {})
    return isUnderWay
  }

  #reset(step: Step | null): void {
    clearTimeout(this.#opening)
    runInAction(() => {
      this.#attempt++
      this.step = step
      this.code = null
      this.opensAt = null
      this.isCodeCopied = false
    })
  }

  #showCode(code: GitHubDeviceCode): void {
    const isFirst = this.code === null
    runInAction(() => {
      this.code = { ...code, expiresAt: Date.now() + code.expiresIn * 1000 }
      if (isFirst) this.opensAt = Date.now() + OPEN_AFTER_MS
    })
    // A second code changes nothing that the person is doing elsewhere.
    if (!isFirst) return
    this.#opening = setTimeout(this.openGitHub, OPEN_AFTER_MS)
    navigator.clipboard.writeText(code.userCode).then(
      () => runInAction(() => (this.isCodeCopied = true)),
      (error: unknown) => log.warn('Failed to copy the code for GitHub:', error),
    )
  }
}

export const githubSignIn = new GithubSignIn()
