import { compareStructural, computed, makeAutoObservable, observableRef, reaction } from 'mobx'

import { isValidGitObjectRef, type FileChange } from '#shared/git.ts'

import type { GitStore } from '../git/index.ts'
import type { PrStore } from '../pull-requests/index.ts'
import { ChangesViewStore } from './changes-view-store.ts'
import { CommitStore, type CommitAction } from './commit-store.ts'
import { isListed, uncommittedTarget, type DiffTarget, type ShownDiff, type TypedTexts } from './diff-target.ts'

type DiffStyle = 'unified' | 'split'
type PrTab = 'files' | 'commits' | 'checks'

export interface DiffViewSnapshot {
  diffStyle: DiffStyle
  viewMode: 'file'
  activeFile?: DiffTarget
  /** Null until the person has chosen an action. */
  commitAction: CommitAction | null
  prTab: PrTab
}

/** How a task's changes are displayed, and which file is shown. */
export class DiffViewStore {
  /** The file that the person chose. `activeFile` is the one that is shown. */
  activeFileOverride: DiffTarget | null = null
  diffStyle: DiffStyle = 'unified'
  readonly viewMode = 'file'
  commitAction: CommitAction | null = null
  prTab: PrTab = 'files'
  /** Whether what the person types goes to the shown diff, or to a comment in it. */
  hasKeyboard = false
  readonly changesView: ChangesViewStore
  readonly commit: CommitStore
  readonly #git: GitStore
  readonly #pr: PrStore
  readonly #typed: TypedTexts
  /**
   * The position of the chosen file in its list. If the file leaves the list, the one that takes its place is shown.
   */
  #overrideIndex = -1
  /** True if `prTab` was restored and must not be reset when the first pull request loads. */
  #isPrTabRestored = false
  readonly #stops: (() => void)[]

  constructor(git: GitStore, pr: PrStore, typed: TypedTexts) {
    this.#git = git
    this.#pr = pr
    this.#typed = typed
    this.changesView = new ChangesViewStore(git, pr)
    this.commit = new CommitStore(git, this.changesView, typed)
    makeAutoObservable(this, {
      activeFileOverride: observableRef,
      // Avoids notifying observers when a new status changes nothing for this file.
      activeFile: computed({ equals: compareStructural }),
      viewMode: false,
      changesView: false,
      commit: false,
    })
    this.#stops = [
      reaction(
        () => pr.currentPr?.url,
        () => {
          if (!this.#isPrTabRestored) this.setPrTab(pr.currentPr?.status === 'open' ? 'files' : 'commits')
          this.#isPrTabRestored = false
        },
      ),
      reaction(
        () => this.activeFile,
        file => {
          if (file?.group === 'disk' || file?.group === 'staged') this.changesView.expandForActiveFileType(file.group)
        },
      ),
    ]
  }

  /**
   * Returns the chosen file in its current list, or its neighbour, since a file can be staged, committed or discarded
   * at any time.
   */
  get activeFile(): DiffTarget | null {
    const chosen = this.activeFileOverride
    if (!chosen) return this.#first('disk') ?? this.#first('staged')
    const { group } = chosen
    if (group === 'git' || group === 'pr') return chosen
    const other = group === 'disk' ? 'staged' : 'disk'
    const own = this.#changes(group)
    if (isListed(own, chosen) || this.isInUse(chosen)) return chosen
    if (isListed(this.#changes(other), chosen)) return { ...chosen, ...uncommittedTarget(chosen.path, other) }
    const neighbour = own[Math.max(this.#overrideIndex, 0)] ?? own.at(-1)
    return neighbour ? { ...chosen, path: neighbour.path, oldPath: undefined } : this.#first(other)
  }

  /** Once a pull request is closed, its commits are shown instead of its files. */
  get effectivePrTab(): PrTab {
    return this.prTab === 'files' && this.#pr.currentPr?.status !== 'open' ? 'commits' : this.prTab
  }

  get effectiveCommitAction(): CommitAction {
    return this.commitAction ?? (this.#git.isBranchPublished ? 'commit-push' : 'commit')
  }

  /**
   * Whether the person is typing in a diff, or has typed something there that is not saved or sent. Such a diff stays,
   * even if its file has no changes any more.
   */
  isInUse(diff: ShownDiff): boolean {
    const { hasKeyboard, activeFileOverride: shown } = this
    const isShown = shown?.path === diff.path && shown.group === diff.group
    return (hasKeyboard && isShown) || this.#typed.isIn(diff)
  }

  setHasKeyboard(hasKeyboard: boolean): void {
    this.hasKeyboard = hasKeyboard
  }

  setActiveFile(target: DiffTarget | null): void {
    this.activeFileOverride = target
    const group = target?.group
    const list = group === 'disk' || group === 'staged' ? this.#changes(group) : []
    this.#overrideIndex = list.findIndex(({ path }) => path === target?.path)
  }

  setDiffStyle(style: DiffStyle): void {
    this.diffStyle = style
  }

  setPrTab(tab: PrTab): void {
    this.prTab = tab
  }

  setCommitAction(action: CommitAction | null): void {
    this.commitAction = action
  }

  get snapshot(): DiffViewSnapshot {
    const { diffStyle, viewMode, activeFileOverride, commitAction, prTab } = this
    return { diffStyle, viewMode, ...(activeFileOverride && { activeFile: activeFileOverride }), commitAction, prTab }
  }

  restoreSnapshot({ diffStyle, activeFile, commitAction, prTab }: Partial<DiffViewSnapshot>): void {
    if (diffStyle) this.diffStyle = diffStyle
    if (activeFile && isValidGitObjectRef(activeFile.originalRef)) {
      this.activeFileOverride = activeFile
      this.#overrideIndex = 0
    }
    if (commitAction) this.commitAction = commitAction
    if (prTab) {
      this.prTab = prTab
      this.#isPrTabRestored = this.#pr.currentPr === undefined
    }
  }

  dispose(): void {
    for (const stop of this.#stops) stop()
    this.changesView.dispose()
  }

  #changes(group: 'disk' | 'staged'): FileChange[] {
    return group === 'disk' ? this.#git.unstagedFileChanges : this.#git.stagedFileChanges
  }

  #first(group: 'disk' | 'staged'): DiffTarget | null {
    const first = this.#changes(group)[0]
    return first ? uncommittedTarget(first.path, group) : null
  }
}
