import { makeAutoObservable, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'
import { githubAuthDeviceCodeChannel } from '#shared/events.ts'
import type { GitHubConnectionStatus, GitHubDeviceCode, GitHubUser } from '#shared/github.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'

/** Time to read the instructions before the browser covers the window. */
const OPEN_AFTER_MS = 3000

/** Times are in milliseconds since 1970. */
interface ShownCode extends GitHubDeviceCode {
  expiresAt: number
}

type Step = { phase: 'waiting' } | { phase: 'done'; user: GitHubUser | null } | { phase: 'failed'; message: string }

/** Signs in to GitHub with the device flow: this program gets a code, which the person enters on GitHub's page. */
class GithubSignIn {
  /** Null when no sign-in is shown. */
  step: Step | null = null
  code: ShownCode | null = null
  /** Whether the code was copied to the clipboard automatically. */
  isCodeCopied = false
  /** When GitHub's page will open automatically. Null once it has opened. */
  opensAt: number | null = null
  /** Number of the current attempt. Results of earlier ones are ignored. */
  #attempt = 0
  #opening: ReturnType<typeof setTimeout> | undefined

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true })
  }

  /** `readStatus` must request the current status. Returns whether the sign-in succeeded. */
  async start(readStatus: () => Promise<GitHubConnectionStatus>): Promise<boolean> {
    this.#reset({ phase: 'waiting' })
    const attempt = this.#attempt
    const isCurrent = () => attempt === this.#attempt
    const stopListening = events.on(githubAuthDeviceCodeChannel, code => isCurrent() && this.#showCode(code))
    try {
      // Wait for the request itself, because there may be no event, for example if the person has signed in elsewhere
      // in the meantime.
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

  /** Cancels the sign-in. Returns whether one was running. */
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
    // A later code must not open the browser or change the clipboard again.
    if (!isFirst) return
    this.#opening = setTimeout(this.openGitHub, OPEN_AFTER_MS)
    navigator.clipboard.writeText(code.userCode).then(
      () => runInAction(() => (this.isCodeCopied = true)),
      (error: unknown) => log.warn('Failed to copy the code for GitHub:', error),
    )
  }
}

export const githubSignIn = new GithubSignIn()
