import { type PrSyncProgress, prSyncProgressChannel, prUpdatedChannel } from '#shared/events.ts'
import { parseGitHubRepository } from '#shared/github-repository.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { all, db, first, type NewRow, run as runQuery } from '../../core/db/index.ts'
import { events } from '../../core/events/index.ts'
import { log } from '../../core/log/index.ts'
import { getGitHubClient, githubMessage } from '../github/index.ts'
import { readChecks } from './checks.ts'
import type { PullRequestNode } from './queries.ts'
import { fetchRelated } from './records.ts'
import { readPullRequestNode, runFullSync, runIncrementalSync } from './repository-sync.ts'
import { forgetCursors, storePullRequests, syncCursors } from './store.ts'

/** Keeps the stored pull requests in step with GitHub, and tells the window about changes. */
export class PrSyncEngine {
  /** The running sync of each repository. A cancelled one is removed at once. */
  readonly #runs = new Map<string, AbortController>()
  /** Running reads of single pull requests and of checks. */
  readonly #refreshes = new Map<string, Promise<unknown>>()

  /** Starts a sync, unless one is running. Events report its progress. */
  sync(repositoryUrl: string): void {
    if (this.#runs.has(repositoryUrl)) {
      log.debug('PrSyncEngine: sync already in flight, skipping', { repositoryUrl })
      return
    }
    const run = new AbortController()
    this.#runs.set(repositoryUrl, run)
    void this.#run(repositoryUrl, run.signal)
      .catch((error: unknown) => log.warn('PrSyncEngine: sync failed', { repositoryUrl, error: githubMessage(error) }))
      .finally(() => {
        if (this.#runs.get(repositoryUrl) === run) this.#runs.delete(repositoryUrl)
      })
  }

  forceFullSync(repositoryUrl: string): void {
    this.cancel(repositoryUrl)
    forgetCursors(repositoryUrl)
    this.sync(repositoryUrl)
  }

  /** Keeps what is stored by then, and the next sync continues from there. */
  cancel(repositoryUrl: string): void {
    this.#runs.get(repositoryUrl)?.abort()
    this.#runs.delete(repositoryUrl)
  }

  dispose(): void {
    for (const repositoryUrl of this.#runs.keys()) this.cancel(repositoryUrl)
  }

  async #run(repositoryUrl: string, signal: AbortSignal): Promise<void> {
    const kind = syncCursors.get(`fullsync:${repositoryUrl}`)?.done ? 'incremental' : 'full'
    const report = (progress: Omit<PrSyncProgress, 'remoteUrl' | 'kind'>) =>
      events.emit(prSyncProgressChannel, { remoteUrl: repositoryUrl, kind, ...progress })
    const repository = parseGitHubRepository(repositoryUrl)
    if (!repository) {
      report({ status: 'error', error: `Invalid GitHub repository URL: "${repositoryUrl}"` })
      return
    }
    const client = await getGitHubClient()
    if (signal.aborted) return
    log.debug('PrSyncEngine: sync started', { repositoryUrl, kind })
    report({ status: 'running', synced: 0 })
    try {
      const sync = kind === 'full' ? runFullSync : runIncrementalSync
      const synced = await sync({ repositoryUrl, repository, client, signal, report })
      report({ status: 'done', synced })
    } catch (error) {
      if (!signal.aborted) {
        report({ status: 'error', error: githubMessage(error) })
        throw error
      }
      // If another sync has replaced this one, the window would take the event for the end of the new one.
      if (!this.#runs.has(repositoryUrl)) report({ status: 'cancelled' })
    }
  }

  /**
   * Reads one pull request again. Returns null if that fails or is already under way. An event reports the new state.
   */
  async syncSingle(repositoryUrl: string, number: number): Promise<PullRequest | null> {
    const refresh = this.#once(singleKey(repositoryUrl, number), 'syncSingle', async () => {
      const repository = parseGitHubRepository(repositoryUrl)
      if (!repository) return undefined
      const node = await readPullRequestNode({ client: await getGitHubClient(), repository }, number)
      if (!node) return undefined
      storePullRequests(repositoryUrl, [node])
      const request = this.#tell(node.url)
      events.emit(prSyncProgressChannel, { remoteUrl: repositoryUrl, kind: 'single', status: 'done', synced: 1 })
      return request
    })
    return (await refresh) ?? null
  }

  /**
   * For a pull request that was just changed. A read that is already under way may return the old state, so this waits
   * for it and reads again.
   */
  async syncChanged(repositoryUrl: string, number: number): Promise<void> {
    await this.#refreshes.get(singleKey(repositoryUrl, number))
    await this.syncSingle(repositoryUrl, number)
  }

  // Call these three when GitHub has confirmed a change, since reading the pull request again can take long or fail.

  noteCreation(repositoryUrl: string, created: PullRequestNode): void {
    storePullRequests(repositoryUrl, [created])
    this.#tell(created.url)
  }

  noteMerge(repositoryUrl: string, number: number): void {
    this.#note(repositoryUrl, number, { status: 'merged' })
  }

  noteReady(repositoryUrl: string, number: number, updatedAt: string): void {
    // GitHub computes anew whether it can be merged.
    const merging = { merge_state_status: 'UNKNOWN' }
    this.#note(repositoryUrl, number, { is_draft: false, pull_request_updated_at: updatedAt, ...merging })
  }

  #note(repositoryUrl: string, number: number, news: Partial<NewRow<'pull_requests'>>): void {
    const change = db.updateTable('pull_requests').set(news).returning('url')
    const changed = change.where('repository_url', '=', repositoryUrl).where('identifier', '=', `#${number}`)
    for (const { url } of all(changed)) this.#tell(url)
  }

  /** Until the pull requests of these branches are read again, it is unknown whether they can be merged. */
  notePush(repositoryUrl: string, branches: readonly string[]): void {
    const change = db.updateTable('pull_requests').set({ merge_state_status: 'UNKNOWN' }).returning('url')
    const open = change.where('repository_url', '=', repositoryUrl).where('status', '=', 'open')
    for (const { url } of all(open.where('head_ref_name', 'in', branches))) this.#tell(url)
  }

  /** Reads the checks of a pull request again, and returns whether one is still running. */
  async syncChecks(pullRequestUrl: string, headRefOid: string): Promise<boolean> {
    const checks = await this.#once(`checks:${pullRequestUrl}:${headRefOid}`, 'syncChecks', async () => {
      const found = await readChecks(pullRequestUrl, headRefOid)
      if (found) this.#tell(pullRequestUrl)
      return found
    })
    return checks?.hasRunning ?? false
  }

  /** Runs one refresh with the same key at a time. Callers that come meanwhile wait for its end and get undefined. */
  async #once<T>(key: string, name: string, refresh: () => Promise<T | undefined>): Promise<T | undefined> {
    const current = this.#refreshes.get(key)
    if (current) {
      await current
      return undefined
    }
    const started = refresh()
      .catch((error: unknown) => {
        log.warn(`PrSyncEngine: ${name} failed`, { key, error: githubMessage(error) })
        return undefined
      })
      .finally(() => this.#refreshes.delete(key))
    this.#refreshes.set(key, started)
    return started
  }

  #tell(pullRequestUrl: string): PullRequest | undefined {
    const rows = all(db.selectFrom('pull_requests').selectAll().where('url', '=', pullRequestUrl))
    const prs = fetchRelated(rows)
    if (prs.length > 0) events.emit(prUpdatedChannel, { prs })
    return prs[0]
  }

  /** Deletes the pull requests that only this project needs. Call it before the project's remotes are deleted. */
  deleteProjectData(projectId: string): void {
    const remotes = db.selectFrom('project_remotes').select('remote_url')
    for (const { remote_url: url } of all(remotes.where('project_id', '=', projectId))) {
      this.cancel(url)
      if (first(remotes.where('remote_url', '=', url).where('project_id', '<>', projectId))) continue
      runQuery(db.deleteFrom('pull_requests').where('repository_url', '=', url))
      forgetCursors(url)
    }
  }
}

function singleKey(repositoryUrl: string, number: number): string {
  return `single:${repositoryUrl}:${number}`
}

export const prSyncEngine = new PrSyncEngine()
