import { makeAutoObservable, observableRef, runInAction } from 'mobx'

import { githubTokenRefusedChannel } from '#shared/events.ts'
import type { GitHubConnectionStatus, GitHubTokenSource, GitHubUser } from '#shared/github.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import { SignInStore } from '../../stores/sign-in/index.ts'
import { deviceFlow } from './device-flow.ts'

/** What is cached elsewhere and depends on who is signed in. GitHub is also one of the issue trackers. */
function readCachedAgain(): void {
  for (const queryKey of [['issues:connection-status', 'github'], ['owners']]) {
    void queryClient.invalidateQueries({ queryKey })
  }
}

/** The window's connection to GitHub. */
class GithubConnection {
  readonly signIn = new SignInStore<GitHubConnectionStatus>(() => rpc.github.getStatus())
  /** The person's latest request to connect, until GitHub is connected, or until the dialog opens. */
  request: object | null = null

  constructor() {
    makeAutoObservable(this, { signIn: false, request: observableRef }, { autoBind: true })
  }

  get githubLoading(): boolean {
    return this.request !== null
  }

  get authenticated(): boolean {
    return this.signIn.session.data !== null && !this.needsGhAuth
  }

  /** GitHub is connected, but does not accept that any more. */
  get isRefused(): boolean {
    return this.signIn.session.data?.isRefused ?? false
  }

  /** True if GitHub is known not to be connected, or not to accept it any more. */
  get needsGhAuth(): boolean {
    return this.signIn.session.data?.authenticated === false || this.isRefused
  }

  get user(): GitHubUser | null {
    return this.signIn.session.data?.user ?? null
  }

  get tokenSource(): GitHubTokenSource | null {
    return this.signIn.session.data?.tokenSource ?? null
  }

  /** Call this once, when the window starts. */
  start(): void {
    this.signIn.session.start()
    events.on(githubTokenRefusedChannel, () => this.signIn.session.invalidate())
  }

  /** Requests the status again, even if it is recent. */
  checkStatus(): Promise<GitHubConnectionStatus> {
    return this.signIn.checkSession()
  }

  async handleGithubConnect(): Promise<void> {
    const request = {}
    this.request = request
    // The person may have cancelled it, and perhaps asked again since. Its next step would end the newer sign-in.
    const isLeft = () => this.request !== request
    try {
      // The person may have signed in elsewhere in the meantime.
      await this.checkStatus()
      if (this.authenticated || isLeft()) return
      // Fails at once where there is no page to sign in on.
      if ((await this.#signInWith(() => rpc.github.connectOAuth())) || isLeft()) return
      void this.login()
      showModal('githubDeviceFlowModal', {})
    } catch (error) {
      toastFailure('Connection Failed', error)
    } finally {
      if (!isLeft()) runInAction(() => (this.request = null))
    }
  }

  cancelGithubConnect(): void {
    const flow = this.githubLoading ? 'OAuth flow' : 'Device flow'
    this.request = null
    deviceFlow.forget()
    if (!this.signIn.leave()) return
    rpc.github.authCancel().catch(() => {})
    toast({ title: 'GitHub connection unsuccessful', description: `${flow} was canceled`, variant: 'destructive' })
  }

  /** Starts the sign-in. The dialog shows its progress. */
  async login(): Promise<void> {
    await this.#signInWith(deviceFlow.run)
  }

  async #signInWith(send: () => Promise<{ success: boolean; error?: string }>): Promise<boolean> {
    if (!(await this.signIn.signIn(send))) return false
    readCachedAgain()
    const description = this.user ? `Signed in as ${this.user.login}` : undefined
    toast({ title: 'Connected to GitHub', description })
    return true
  }

  async logout(): Promise<void> {
    try {
      const result = await rpc.github.logout()
      if (!result.success) throw new Error(result.error)
    } catch (error) {
      toastFailure('Failed to disconnect GitHub', error)
    }
    this.signIn.session.invalidate()
    readCachedAgain()
  }
}

export const githubConnection = new GithubConnection()
