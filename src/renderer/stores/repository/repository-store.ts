import { makeAutoObservable, reaction } from 'mobx'

import { gitRefChangedChannel, gitWorkspaceChangedChannel, type GitRefChange } from '#shared/events.ts'
import {
  findLocalBranch,
  findRemoteBranch,
  selectPreferredRemote,
  type BranchInfo,
  type GitRemote,
  type LocalBranch,
  type LocalBranchesPayload,
  type RemoteBranch,
  type RemoteBranchesPayload,
} from '#shared/git.ts'
import { parseGitHubRepository } from '#shared/github-repository.ts'

import { Resource } from '../../core/resource/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { onHostConnected } from '../../core/ssh-connections/index.ts'
import type { ProjectSettingsStore } from '../project-settings/index.ts'
import { resolveDefaultBranch, type DefaultBranchPreference } from './default-branch.ts'

/** A fetch or a rebase changes many refs at once. */
const LOCAL_DEBOUNCE_MS = 200
const REMOTE_DEBOUNCE_MS = 300

/** The branches and remotes of a project's repository, as seen from the project's folder or from a workspace. */
export class RepositoryStore {
  readonly localData: Resource<LocalBranchesPayload>
  readonly remoteData: Resource<RemoteBranchesPayload>
  readonly #projectId: string
  readonly #settingsStore: ProjectSettingsStore
  readonly #baseRef: string | undefined
  readonly #workspaceId: string | undefined

  /** Without `workspaceId`, the store is about the project's own folder. */
  constructor(projectId: string, settingsStore: ProjectSettingsStore, baseRef?: string, workspaceId?: string) {
    this.#projectId = projectId
    this.#settingsStore = settingsStore
    this.#baseRef = baseRef
    this.#workspaceId = workspaceId
    // Gated, because most tasks are not visible and each load runs git several times.
    const reload = { kind: 'event', onEvent: 'reload', demandGated: true } as const
    this.localData = new Resource(
      () => rpc.repository.getLocalBranches(projectId, workspaceId),
      [
        { kind: 'demand' },
        // Any change of refs can change how far a branch is ahead of or behind its upstream.
        { ...reload, subscribe: this.#onRefChange(() => true), debounceMs: LOCAL_DEBOUNCE_MS },
        { ...reload, subscribe: this.#onOwnHeadChange, debounceMs: LOCAL_DEBOUNCE_MS },
        { ...reload, subscribe: onHostConnected },
      ],
    )
    this.remoteData = new Resource(
      () => rpc.repository.getRemoteBranches(projectId, workspaceId),
      [
        { kind: 'demand' },
        // The default branch depends on the remote that is chosen in the settings.
        { ...reload, subscribe: changed => reaction(() => settingsStore.settingsData.lastUpdatedAt, changed) },
        { ...reload, subscribe: onHostConnected },
        {
          ...reload,
          subscribe: this.#onRefChange(({ kind }) => kind !== 'local-refs'),
          debounceMs: REMOTE_DEBOUNCE_MS,
        },
      ],
    )
    makeAutoObservable(this, { localData: false, remoteData: false })
    this.localData.start()
    this.remoteData.start()
  }

  get loading(): boolean {
    return this.localData.loading || this.remoteData.loading
  }

  /** True until the remotes have loaded or failed to load. */
  get isLoadingRemotes(): boolean {
    return this.remoteData.data === null && this.remoteData.error === undefined
  }

  /** Why the remotes could not be loaded, for example because the host is disconnected. */
  get remotesError(): string | undefined {
    return this.remoteData.data === null ? this.remoteData.error : undefined
  }

  /** Why the branches could not be loaded. */
  get branchesError(): string | undefined {
    return this.localData.data === null ? this.localData.error : undefined
  }

  /** There are no commits yet. */
  get isUnborn(): boolean {
    return this.localData.data?.isUnborn ?? false
  }

  get currentBranch(): string | null {
    return this.localData.data?.currentBranch ?? null
  }

  get localBranches(): LocalBranch[] {
    if (this.isUnborn && this.currentBranch !== null) return [{ type: 'local', branch: this.currentBranch }]
    return this.localData.data?.localBranches ?? []
  }

  get remoteBranches(): RemoteBranch[] {
    return this.remoteData.data?.remoteBranches ?? []
  }

  get branches(): BranchInfo[] {
    return [...this.localBranches, ...this.remoteBranches]
  }

  get remotes(): GitRemote[] {
    return this.remoteData.data?.remotes ?? []
  }

  /** False only once it is known that there is none, which can take long without a network. */
  get mayHaveRemote(): boolean {
    return this.remoteData.data === null || this.remotes.length > 0
  }

  /** The remote that the project uses. Its address is empty if there is no remote. */
  get configuredRemote(): GitRemote {
    return selectPreferredRemote(this.#settingsStore.settings?.remote, this.remotes)
  }

  /** Loads the remotes if necessary. For callers that do not observe the store. */
  async findConfiguredRemote(): Promise<GitRemote> {
    await Promise.all([this.remoteData.ensure(), this.#settingsStore.settingsData.ensure()])
    return this.configuredRemote
  }

  /** The address of the repository's page on GitHub. */
  get repositoryUrl(): string | null {
    return parseGitHubRepository(this.configuredRemote.url)?.repositoryUrl ?? null
  }

  get defaultBranchPreference(): DefaultBranchPreference | undefined {
    const setting = this.#settingsStore.settings?.defaultBranch
    if (setting === undefined) return undefined
    if (typeof setting === 'string') return { type: 'local', branch: setting }
    return { type: 'remote', branch: setting.name, remote: this.configuredRemote }
  }

  /** Undefined until the remote's branches have loaded. */
  get defaultBranch(): BranchInfo | undefined {
    const { data } = this.remoteData
    if (!data) return undefined
    const { branches, remotes, configuredRemote } = this
    const repository = { branches, remotes, configuredRemote, gitDefaultBranch: data.gitDefaultBranch }
    return resolveDefaultBranch(this.defaultBranchPreference, repository, this.#baseRef)
  }

  isBranchOnRemote(branchName: string): boolean {
    const { isOfRequest, remote } = findLocalBranch(this.localBranches, branchName) ?? {}
    if (isOfRequest && remote) return true
    return findRemoteBranch(this.remoteBranches, branchName, this.configuredRemote.name) !== undefined
  }

  /** Compares a branch with its upstream. Returns null if it has none. */
  getBranchDivergence(branchName: string): { ahead: number; behind: number } | null {
    return findLocalBranch(this.localBranches, branchName)?.divergence ?? null
  }

  refreshLocal(): void {
    this.localData.invalidate()
  }

  refreshRemote(): void {
    this.remoteData.invalidate()
  }

  refresh(): void {
    this.refreshLocal()
    this.refreshRemote()
  }

  dispose(): void {
    this.localData.dispose()
    this.remoteData.dispose()
  }

  /** An event without a workspace concerns all workspaces, because they share the project's branches. */
  #onRefChange(isMeant: (change: GitRefChange) => boolean) {
    return (changed: () => void) =>
      events.on(gitRefChangedChannel, change => {
        const { projectId, workspaceId } = change
        const isHere = projectId === this.#projectId && [undefined, this.#workspaceId].includes(workspaceId)
        if (isHere && isMeant(change)) changed()
      })
  }

  readonly #onOwnHeadChange = (changed: () => void) =>
    events.on(gitWorkspaceChangedChannel, ({ workspaceId, kind }) => {
      if (workspaceId === this.#workspaceId && kind === 'head') changed()
    })
}
