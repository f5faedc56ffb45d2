import { makeAutoObservable, runInAction } from 'mobx'

import { githubAuthDeviceCodeChannel } from '#shared/events.ts'
import type { GitHubDeviceCode } from '#shared/github.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'

/** Time to read the instructions before the browser covers the window. */
const OPEN_AFTER_MS = 3000

/** Times are in milliseconds since 1970. */
interface ShownCode extends GitHubDeviceCode {
  expiresAt: number
}

/** Signs in to GitHub with the device flow: this program gets a code, which the person enters on GitHub's page. */
class DeviceFlow {
  code: ShownCode | null = null
  /** Whether the code was copied to the clipboard automatically. */
  isCodeCopied = false
  /** When GitHub's page will open automatically. Null once it has opened. */
  opensAt: number | null = null
  #opening: ReturnType<typeof setTimeout> | undefined
  #stopListening = () => {}

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true })
  }

  /** Resolves at the end of the sign-in. */
  async run(): Promise<{ success: boolean; error?: string }> {
    this.forget()
    const stop = events.on(githubAuthDeviceCodeChannel, code => this.#showCode(code))
    this.#stopListening = stop
    try {
      // Wait for the request itself, because there may be no event, for example if the person has signed in elsewhere
      // in the meantime.
      return await rpc.github.auth()
    } finally {
      // The next run may have begun.
      if (this.#stopListening === stop) this.#stop()
    }
  }

  openGitHub(): void {
    clearTimeout(this.#opening)
    this.opensAt = null
    if (this.code) void rpc.app.openExternal(this.code.verificationUri)
  }

  /** Forgets the code, and ignores later ones of the same run. */
  forget(): void {
    this.#stop()
    this.code = null
    this.opensAt = null
    this.isCodeCopied = false
  }

  #stop(): void {
    this.#stopListening()
    clearTimeout(this.#opening)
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

export const deviceFlow = new DeviceFlow()
