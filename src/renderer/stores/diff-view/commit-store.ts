import { makeAutoObservable } from 'mobx'

import type { GitStore } from '../git/index.ts'
import type { ChangesViewStore } from './changes-view-store.ts'

export type CommitAction = 'commit' | 'commit-push'

type CommitPhase = 'idle' | 'committing' | 'commit-only-done' | 'committed' | 'pushing' | 'pushed'

/** How long it is said that all went well. */
const DONE_MS = 3000
/** So long a person can read that it is committed, before the push begins. */
const BEFORE_PUSH_MS = 1000

const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** The commit that a person writes, and how it goes. Its form comes and goes with the lists of files; this stays. */
export class CommitStore {
  subject = ''
  description = ''
  phase: CommitPhase = 'idle'
  readonly #git: GitStore
  readonly #changesView: ChangesViewStore

  constructor(git: GitStore, changesView: ChangesViewStore) {
    this.#git = git
    this.#changesView = changesView
    makeAutoObservable(this)
  }

  get canCommit(): boolean {
    return this.phase === 'idle' && this.subject.trim() !== ''
  }

  /** A message was begun, or git is at work: both would end with the task. */
  get isBegun(): boolean {
    return this.phase !== 'idle' || `${this.subject}${this.description}`.trim() !== ''
  }

  setSubject(subject: string): void {
    this.subject = subject
  }

  setDescription(description: string): void {
    this.description = description
  }

  /** Commits what is staged, or all changes. The git store tells the person what went wrong. */
  async run(action: CommitAction, what: 'staged' | 'all'): Promise<void> {
    if (!this.canCommit) return
    this.#setPhase('committing')
    if (!(await succeeds(() => this.#commit(what)))) {
      // Here the message waits, beside the files that it is about.
      this.#changesView.setExpanded(sections => ({
        ...sections,
        staged: sections.staged || this.#git.stagedFileChanges.length > 0,
      }))
      this.#setPhase('idle')
      return
    }
    this.setSubject('')
    this.setDescription('')
    if (what === 'staged') this.#changesView.setExpanded(sections => ({ ...sections, unstaged: true, staged: false }))
    if (action === 'commit') {
      await this.#rest('commit-only-done')
      return
    }
    this.#setPhase('committed')
    await wait(BEFORE_PUSH_MS)
    this.#setPhase('pushing')
    if (await succeeds(() => this.#git.push())) await this.#rest('pushed')
    else this.#setPhase('idle')
  }

  async #commit(what: 'staged' | 'all'): Promise<{ success: boolean }> {
    const message = this.description === '' ? this.subject : `${this.subject}\n\n${this.description}`
    if (what === 'all') {
      this.#changesView.suppressNextAutoExpand('staged')
      const staging = await this.#git.stageAllFiles()
      if (!staging.success) return staging
    }
    return this.#git.commit(message)
  }

  async #rest(phase: CommitPhase): Promise<void> {
    this.#setPhase(phase)
    await wait(DONE_MS)
    this.#setPhase('idle')
  }

  #setPhase(phase: CommitPhase): void {
    this.phase = phase
  }
}

/** A request that was not answered has failed, too. */
async function succeeds(request: () => Promise<{ success: boolean }>): Promise<boolean> {
  try {
    return (await request()).success
  } catch {
    return false
  }
}
