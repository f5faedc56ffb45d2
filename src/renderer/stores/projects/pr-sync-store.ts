import { observable, runInAction } from 'mobx'

import { prSyncProgressChannel, type PrSyncProgress } from '#shared/events.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'

/** The progress of syncing pull requests, by repository. */
export class PrSyncStore {
  readonly projectId: string
  /** Keyed by the repository's address. */
  readonly states = observable.map<string, PrSyncProgress>({}, { deep: false })
  readonly #stopListening: () => void

  constructor(projectId: string) {
    this.projectId = projectId
    this.#stopListening = events.on(prSyncProgressChannel, progress => {
      // The sync of a single pull request says nothing about the whole repository.
      if (progress.kind !== 'single') runInAction(() => this.states.set(progress.remoteUrl, progress))
    })
  }

  getState(remoteUrl: string): PrSyncProgress | undefined {
    return this.states.get(remoteUrl)
  }

  isSyncing(remoteUrl: string): boolean {
    return this.getState(remoteUrl)?.status === 'running'
  }

  // The effect of these two shows in the sync progress.

  cancel(remoteUrl: string): void {
    rpc.pullRequests.cancelSync(remoteUrl).catch((error: unknown) => log.warn('Failed to cancel a sync', error))
  }

  retry(): void {
    rpc.pullRequests.syncPullRequests(this.projectId).catch((error: unknown) => log.warn('Failed to sync', error))
  }

  /** Removes a state that has been shown long enough. */
  clear(remoteUrl: string): void {
    runInAction(() => this.states.delete(remoteUrl))
  }

  dispose(): void {
    this.#stopListening()
  }
}
