import { makeAutoObservable, runInAction, when } from 'mobx'

import type { GitStore } from '../git/index.ts'
import type { ChangesViewStore } from './changes-view-store.ts'
import type { TypedTexts } from './diff-target.ts'

export type CommitAction = 'commit' | 'commit-push'

type CommitPhase = 'idle' | 'committing' | 'commit-only-done' | 'committed' | 'pushing' | 'pushed'

export interface CommitMessage {
  subject: string
  description: string
}

/** How long the success message is shown, unless the next commit message is begun. */
const DONE_MS = 3000
/** Leaves time to read that the commit succeeded before the push starts. */
const BEFORE_PUSH_MS = 1000

const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/**
 * The commit message that a person is writing, and the progress of the commit. Kept here because the form is unmounted
 * together with the lists of files.
 */
export class CommitStore {
  subject = ''
  description = ''
  phase: CommitPhase = 'idle'
  /** Whether text is being saved in files that the person has staged. The form then moves to the staged files. */
  isSavingStaged = false
  readonly #git: GitStore
  readonly #changesView: ChangesViewStore
  readonly #typed: TypedTexts
  /** Resolves when git has done all that the person wants to stage, with whether it could stage everything. */
  #staging = Promise.resolve(true)
  /** Whether files were staged when the message was begun. */
  #hadStaged = Promise.resolve(false)
  /** The person has cancelled the running commit. */
  #isCancelled = false

  constructor(git: GitStore, changesView: ChangesViewStore, typed: TypedTexts) {
    this.#git = git
    this.#changesView = changesView
    this.#typed = typed
    makeAutoObservable(this)
  }

  get canCommit(): boolean {
    return this.phase === 'idle' && this.subject.trim() !== ''
  }

  /** Whether the next message can be written. During a commit, the last one is still needed. */
  get isWritable(): boolean {
    return this.phase !== 'committing'
  }

  get hasText(): boolean {
    return `${this.subject}${this.description}`.trim() !== ''
  }

  /** True while a message is being written or git is working. Both would be lost if the task were torn down. */
  get isBegun(): boolean {
    return this.phase !== 'idle' || this.hasText
  }

  get message(): CommitMessage {
    const { subject, description } = this
    return { subject, description }
  }

  restoreMessage({ subject = '', description = '' }: Partial<CommitMessage>): void {
    this.subject = subject
    this.description = description
  }

  /** Call this before the first letter of a message. */
  begin(): void {
    // What was staged a moment ago is not shown yet.
    this.#hadStaged = this.#git.catchUp().then(() => this.#git.stagedFileChanges.length > 0)
  }

  setSubject(subject: string): void {
    this.subject = subject
  }

  setDescription(description: string): void {
    this.description = description
  }

  /** Stages these files, or all, with what the person has typed in them. */
  stage(paths?: string[]): void {
    const before = this.#staging
    const staging = succeeds(() => this.#stage(paths)).then(async isDone => (await before) && isDone)
    this.#staging = staging
    // Whoever commits after this has seen what could not be staged.
    void staging.finally(() => {
      if (this.#staging === staging) this.#staging = Promise.resolve(true)
    })
  }

  /**
   * Commits the staged changes or all changes. The form for all changes stays when files are staged in another program, so
   * a message that was begun after that is only for those files. The git store shows errors to the person.
   */
  async run(action: CommitAction, asked: 'staged' | 'all'): Promise<void> {
    if (!this.canCommit) return
    this.#isCancelled = false
    this.#setPhase('committing')
    const isForStaged = asked === 'staged' || ((await this.#hadStaged) && this.#git.stagedFileChanges.length > 0)
    const what = isForStaged ? 'staged' : 'all'
    if (!(await succeeds(() => this.#commit(what)))) {
      // Shows the message again, beside the files that are still staged.
      this.#changesView.setExpanded(sections => ({
        ...sections,
        staged: sections.staged || this.#git.stagedFileChanges.length > 0,
      }))
      this.#setPhase('idle')
      return
    }
    this.setSubject('')
    this.setDescription('')
    this.#changesView.setWrittenIn(undefined)
    // The person may have staged the next files during the commit.
    const staged = this.#git.stagedFileChanges.length > 0
    if (what === 'staged' || staged) {
      this.#changesView.setExpanded(sections => ({ ...sections, unstaged: true, staged }))
    }
    // It can have been too late to cancel the commit, but not the push.
    if (action === 'commit' || this.#isCancelled) {
      await this.#rest('commit-only-done')
      return
    }
    this.#setPhase('committed')
    await wait(BEFORE_PUSH_MS)
    this.#setPhase('pushing')
    if (await succeeds(() => this.#git.push())) await this.#rest('pushed')
    else this.#setPhase('idle')
  }

  /** For hooks that take too long and remotes that never answer. The message is kept until the commit is done. */
  cancel(): void {
    if (this.phase === 'pushing') this.#git.cancelPush()
    else {
      this.#isCancelled = true
      this.#git.cancelCommit()
    }
  }

  /** The git store shows errors and undoes the change. */
  async #stage(paths?: string[]): Promise<{ success: boolean }> {
    const meant = new Set(paths ?? this.#git.unstagedFileChanges.map(({ path }) => path))
    const typed = this.#typed.unsavedPaths.filter(path => meant.has(path))
    if (typed.length > 0) {
      runInAction(() => (this.isSavingStaged = true))
      const isSaved = await this.#typed.saveFiles(typed)
      runInAction(() => (this.isSavingStaged = false))
      if (!isSaved) return { success: false }
    }
    return paths ? this.#git.stageFiles(paths) : this.#git.stageAllFiles()
  }

  async #commit(what: 'staged' | 'all'): Promise<{ success: boolean }> {
    const isStaged = await this.#staging
    if ((what === 'staged' && !isStaged) || !(await this.#saveTyped(what))) return { success: false }
    const message = this.description === '' ? this.subject : `${this.subject}\n\n${this.description}`
    if (what === 'all') {
      this.#changesView.suppressNextAutoExpand('staged')
      const staging = await this.#git.stageAllFiles({ isCommitNext: true })
      if (!staging.success) return staging
    }
    // There was no commit yet that git could end. Large files can take long to save and to stage.
    return this.#isCancelled ? { success: false } : this.#git.commit(message)
  }

  /**
   * Saves what the person typed in the files that are committed. Otherwise the commit would leave it out. Returns whether
   * everything was saved.
   */
  async #saveTyped(what: 'staged' | 'all'): Promise<boolean> {
    const { unsavedPaths } = this.#typed
    if (what === 'all') return this.#typed.saveFiles([...unsavedPaths])
    const [staged, unstaged] = [this.#git.stagedFileChanges, this.#git.unstagedFileChanges].map(
      changes => new Set(changes.map(({ path }) => path)),
    )
    // What was saved a moment ago is not shown as a change yet.
    const typed = [...unsavedPaths, ...this.#typed.savedSince(this.#git.lastRead)]
    // If a file was staged only in part, its other changes are not meant to be committed.
    const paths = [...new Set(typed)].filter(path => staged!.has(path) && !unstaged!.has(path))
    if (paths.length === 0) return true
    return (await this.#typed.saveFiles(paths)) && (await this.#git.stageFiles(paths)).success
  }

  async #rest(phase: CommitPhase): Promise<void> {
    this.#setPhase(phase)
    await when(() => this.hasText, { timeout: DONE_MS }).catch(() => {})
    this.#setPhase('idle')
  }

  #setPhase(phase: CommitPhase): void {
    this.phase = phase
  }
}

/** A request that rejects counts as failed too. */
async function succeeds(request: () => Promise<{ success: boolean }>): Promise<boolean> {
  try {
    return (await request()).success
  } catch {
    return false
  }
}
