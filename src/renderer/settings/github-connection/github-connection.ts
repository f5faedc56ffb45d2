import { makeAutoObservable, runInAction } from 'mobx'

import type { GitHubConnectionStatus, GitHubTokenSource, GitHubUser } from '#shared/github.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import { SignInStore } from '../../stores/sign-in/index.ts'
import { deviceFlow } from './device-flow.ts'

/** GitHub is also one of the issue trackers, whose states are cached elsewhere. */
function readTrackerAgain(): void {
  void queryClient.invalidateQueries({ queryKey: ['issues:connection-status', 'github'] })
}

/** The window's connection to GitHub. */
class GithubConnection {
  readonly signIn = new SignInStore<GitHubConnectionStatus>(() => rpc.github.getStatus())
  /** True from the person's request to connect until GitHub is connected, or until the dialog opens. */
  githubLoading = false

  constructor() {
    makeAutoObservable(this, { signIn: false }, { autoBind: true })
  }

  get authenticated(): boolean {
    return this.signIn.session.data?.authenticated ?? false
  }

  /** True if GitHub is known not to be connected. */
  get needsGhAuth(): boolean {
    return this.signIn.session.data?.authenticated === false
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
  }

  /** Requests the status again, even if it is recent. */
  checkStatus(): Promise<GitHubConnectionStatus> {
    return this.signIn.checkSession()
  }

  async handleGithubConnect(): Promise<void> {
    this.githubLoading = true
    try {
      // The person may have signed in elsewhere in the meantime.
      const { authenticated } = await this.checkStatus()
      if (authenticated || !this.githubLoading) return
      // Fails at once where there is no page to sign in on.
      if ((await this.#signInWith(() => rpc.github.connectOAuth())) || !this.githubLoading) return
      void this.login()
      showModal('githubDeviceFlowModal', {})
    } catch (error) {
      toastFailure('Connection Failed', error)
    } finally {
      runInAction(() => (this.githubLoading = false))
    }
  }

  cancelGithubConnect(): void {
    const flow = this.githubLoading ? 'OAuth flow' : 'Device flow'
    this.githubLoading = false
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
    readTrackerAgain()
    const description = this.user ? `Signed in as ${this.user.login}` : undefined
    toast({ title: 'Connected to GitHub', description })
    return true
  }

  /** Call this when somebody else may have connected GitHub. */
  readAgain(): void {
    this.signIn.session.invalidate()
    readTrackerAgain()
  }

  async logout(): Promise<void> {
    try {
      const result = await rpc.github.logout()
      if (!result.success) throw new Error(result.error)
    } catch (error) {
      toastFailure('Failed to disconnect GitHub', error)
    }
    this.readAgain()
  }
}

export const githubConnection = new GithubConnection()
