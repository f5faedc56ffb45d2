import { makeAutoObservable, reaction } from 'mobx'

import { gitRefChangedChannel, gitWorkspaceChangedChannel, type GitRefChange } from '#shared/events.ts'
import {
  branchRef,
  findLocalBranch,
  findRemoteBranch,
  refsEqual,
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

/** A fetch or a rebase changes many refs in one go. */
const LOCAL_DEBOUNCE_MS = 200
const REMOTE_DEBOUNCE_MS = 300

/** The branches and remotes of a project's repository, or of the one that a workspace works in. */
export class RepositoryStore {
  readonly localData: Resource<LocalBranchesPayload>
  readonly remoteData: Resource<RemoteBranchesPayload>
  readonly #projectId: string
  readonly #settingsStore: ProjectSettingsStore
  readonly #baseRef: string | undefined
  readonly #workspaceId: string | undefined

  /** Without a workspace it is about the project's own folder. */
  constructor(projectId: string, settingsStore: ProjectSettingsStore, baseRef?: string, workspaceId?: string) {
    this.#projectId = projectId
    this.#settingsStore = settingsStore
    this.#baseRef = baseRef
    this.#workspaceId = workspaceId
    // Most tasks are out of sight, and each question costs several runs of git.
    const reload = { kind: 'event', onEvent: 'reload', demandGated: true } as const
    this.localData = new Resource(
      () => rpc.repository.getLocalBranches(projectId, workspaceId),
      [
        { kind: 'demand' },
        // How far a branch is from its upstream also changes with the upstream, and with the choice of it.
        { ...reload, subscribe: this.#onRefChange(() => true), debounceMs: LOCAL_DEBOUNCE_MS },
        { ...reload, subscribe: this.#onOwnHeadChange, debounceMs: LOCAL_DEBOUNCE_MS },
        { ...reload, subscribe: onHostConnected },
      ],
    )
    this.remoteData = new Resource(
      () => rpc.repository.getRemoteBranches(projectId, workspaceId),
      [
        { kind: 'demand' },
        // Which branch is the default one depends on the remote that is chosen there.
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

  /** Nobody can say yet which remotes there are. */
  get isLoadingRemotes(): boolean {
    return this.remoteData.data === null && this.remoteData.error === undefined
  }

  /** Why nobody can say which remotes there are, as with a host that is away. */
  get remotesError(): string | undefined {
    return this.remoteData.data === null ? this.remoteData.error : undefined
  }

  /** There is no commit yet. */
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

  /** The remote that the project works with. It has no address when there is none. */
  get configuredRemote(): GitRemote {
    return selectPreferredRemote(this.#settingsStore.settings?.remote, this.remotes)
  }

  /** For those who don't look all the time: the same, once it is known. */
  async findConfiguredRemote(): Promise<GitRemote> {
    await Promise.all([this.remoteData.ensure(), this.#settingsStore.settingsData.ensure()])
    return this.configuredRemote
  }

  get isGitHubRemote(): boolean {
    return this.repositoryUrl !== null
  }

  /** The web page of a repository on GitHub. */
  get repositoryUrl(): string | null {
    return parseGitHubRepository(this.configuredRemote.url)?.repositoryUrl ?? null
  }

  get defaultBranchPreference(): DefaultBranchPreference | undefined {
    const setting = this.#settingsStore.settings?.defaultBranch
    if (setting === undefined) return undefined
    if (typeof setting === 'string') return { type: 'local', branch: setting }
    return { type: 'remote', branch: setting.name, remote: this.configuredRemote }
  }

  /** Unknown until the remote's branches are loaded. */
  get defaultBranch(): BranchInfo | undefined {
    const { data } = this.remoteData
    if (!data) return undefined
    const { branches, remotes, configuredRemote } = this
    const repository = { branches, remotes, configuredRemote, gitDefaultBranch: data.gitDefaultBranch }
    return resolveDefaultBranch(this.defaultBranchPreference, repository, this.#baseRef)
  }

  isDefault(branch: BranchInfo): boolean {
    const { defaultBranch } = this
    return defaultBranch !== undefined && refsEqual(branchRef(branch), branchRef(defaultBranch))
  }

  isBranchOnRemote(branchName: string): boolean {
    return findRemoteBranch(this.remoteBranches, branchName, this.configuredRemote.name) !== undefined
  }

  /** Against its upstream; null when it has none. */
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

  /** What is told without a workspace is true for all of them: they share the project's branches. */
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
