import { observable, runInAction } from 'mobx'

import { prSyncProgressChannel, type PrSyncProgress } from '#shared/events.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'

/** How far the reading of pull requests has come, for each repository. */
export class PrSyncStore {
  readonly projectId: string
  /** By the repository's address. */
  readonly states = observable.map<string, PrSyncProgress>({}, { deep: false })
  readonly #stopListening: () => void

  constructor(projectId: string) {
    this.projectId = projectId
    this.#stopListening = events.on(prSyncProgressChannel, progress => {
      // The reading of a single one says nothing about all the others.
      if (progress.kind !== 'single') runInAction(() => this.states.set(progress.remoteUrl, progress))
    })
  }

  getState(remoteUrl: string): PrSyncProgress | undefined {
    return this.states.get(remoteUrl)
  }

  isSyncing(remoteUrl: string): boolean {
    return this.getState(remoteUrl)?.status === 'running'
  }

  // What these two set off shows in the progress.

  cancel(remoteUrl: string): void {
    rpc.pullRequests.cancelSync(remoteUrl).catch((error: unknown) => log.warn('Failed to cancel a sync', error))
  }

  retry(): void {
    rpc.pullRequests.syncPullRequests(this.projectId).catch((error: unknown) => log.warn('Failed to sync', error))
  }

  /** For a state that has been shown long enough. */
  clear(remoteUrl: string): void {
    runInAction(() => this.states.delete(remoteUrl))
  }

  dispose(): void {
    this.#stopListening()
  }
}
