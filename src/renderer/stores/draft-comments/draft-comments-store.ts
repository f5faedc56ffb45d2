import { makeAutoObservable, observable } from 'mobx'

import { isWithin } from '#shared/paths.ts'

import { toast } from '../../core/toast/index.ts'
import type { DraftComment } from './draft-comment.ts'
import { formatCommentsForAgent } from './format-comments.ts'

/** A comment that is being written. `id` is set if it changes an existing one. */
export interface UnfinishedComment extends Pick<DraftComment, 'filePath' | 'lineNumber'> {
  id?: string
  lineContent?: string
  text: string
}

export interface DraftCommentsSnapshot {
  comments: DraftComment[]
  unfinished: UnfinishedComment[]
}

/** All comments are sent to the agent in one message, so their number is limited. */
const MAX_COMMENTS_PER_TASK = 200

const now = () => new Date().toISOString()
const byTime = (a: DraftComment, b: DraftComment) => Date.parse(a.createdAt) - Date.parse(b.createdAt)
const byLine = (a: DraftComment, b: DraftComment) => a.lineNumber - b.lineNumber

/** The review comments of one task. */
export class DraftCommentsStore {
  readonly taskId: string
  /** In the order of creation. */
  readonly #comments = observable.map<string, DraftComment>()
  /** Keyed by comment or line, so that each is kept while the person looks elsewhere. */
  readonly #unfinished = observable.map<string, UnfinishedComment>()

  constructor(taskId: string, saved?: Partial<DraftCommentsSnapshot>) {
    this.taskId = taskId
    for (const comment of saved?.comments ?? []) this.#comments.set(comment.id, comment)
    for (const comment of saved?.unfinished ?? []) this.#unfinished.set(keyOf(comment), comment)
    makeAutoObservable(this)
  }

  get snapshot(): DraftCommentsSnapshot {
    return { comments: [...this.#comments.values()], unfinished: [...this.#unfinished.values()] }
  }

  /** Oldest first. */
  get comments(): DraftComment[] {
    return [...this.#comments.values()].toSorted((a, b) => byTime(a, b) || byLine(a, b))
  }

  get count(): number {
    return this.#comments.size
  }

  /** Also true for a comment that is only half written. */
  get hasText(): boolean {
    return this.count > 0 || [...this.#unfinished.values()].some(({ text }) => text.trim() !== '')
  }

  /** Whether the person has begun to write or change a comment on a file. */
  isBegun(path: string): boolean {
    return [...this.#unfinished.values()].some(({ filePath, text }) => filePath === path && text.trim() !== '')
  }

  get formattedForAgent(): string {
    return formatCommentsForAgent(this.comments)
  }

  /** Sorted by line. */
  getCommentsForFile(filePath: string): DraftComment[] {
    return this.comments.filter(comment => comment.filePath === filePath).toSorted(byLine)
  }

  /** The unfinished new comments of a file, sorted by line. */
  getNewCommentsForFile(filePath: string): UnfinishedComment[] {
    const ofFile = [...this.#unfinished.values()].filter(each => each.id === undefined && each.filePath === filePath)
    return ofFile.toSorted((a, b) => a.lineNumber - b.lineNumber)
  }

  /** Returns the unfinished change of a comment, or undefined if there is none. */
  getUnfinished(id: string): UnfinishedComment | undefined {
    return this.#unfinished.get(id)
  }

  write(comment: UnfinishedComment): void {
    const key = keyOf(comment)
    // Opening another field removes those that were left empty.
    if (!this.#unfinished.has(key))
      for (const [other, { text }] of this.#unfinished) if (text.trim() === '') this.#unfinished.delete(other)
    this.#unfinished.set(key, comment)
  }

  discard(comment: Pick<UnfinishedComment, 'id' | 'filePath' | 'lineNumber'>): void {
    this.#unfinished.delete(keyOf(comment))
  }

  /** Returns the new comment's id, or undefined when there are too many. The caller must then keep the text. */
  addComment(
    input: Pick<DraftComment, 'filePath' | 'lineNumber' | 'content'> & { lineContent?: string },
  ): string | undefined {
    if (this.count >= MAX_COMMENTS_PER_TASK) {
      toast({
        title: `A task can have ${MAX_COMMENTS_PER_TASK} comments`,
        description: 'Send them to the agent, or delete some, to add more.',
        variant: 'destructive',
      })
      return undefined
    }
    const { filePath, lineNumber, lineContent = null, content } = input
    const id = crypto.randomUUID()
    const createdAt = now()
    const { taskId } = this
    this.#comments.set(id, { id, taskId, filePath, lineNumber, lineContent, content, createdAt, updatedAt: createdAt })
    return id
  }

  updateComment(id: string, content: string): boolean {
    const comment = this.#comments.get(id)
    if (!comment) return false
    Object.assign(comment, { content, updatedAt: now() })
    return true
  }

  /** Called when the comment's line has moved or changed. */
  moveComment(id: string, lineNumber: number, lineContent: string): void {
    Object.assign(this.#comments.get(id) ?? {}, { lineNumber, lineContent })
  }

  /** Call this after a file, or a folder that contains it, was renamed. */
  moveFiles(from: string, to: string): void {
    const isMoved = ({ filePath }: Pick<DraftComment, 'filePath'>) => isWithin(filePath, from)
    const newPath = (filePath: string) => to + filePath.slice(from.length)
    for (const comment of this.#comments.values()) if (isMoved(comment)) comment.filePath = newPath(comment.filePath)
    for (const comment of [...this.#unfinished.values()].filter(isMoved)) {
      this.discard(comment)
      this.write({ ...comment, filePath: newPath(comment.filePath) })
    }
  }

  deleteComment(id: string): boolean {
    this.#unfinished.delete(id)
    return this.#comments.delete(id)
  }

  /** Deletes comments that were sent to the agent. Keeps those that have been changed since, or are being changed. */
  forgetTold(told: Pick<DraftComment, 'id' | 'content'>[]): void {
    for (const { id, content } of told) {
      const texts = [this.#comments.get(id)?.content, this.#unfinished.get(id)?.text]
      if (texts.every(text => text === undefined || text === content)) this.deleteComment(id)
    }
  }

  clear(): void {
    this.#comments.clear()
  }

  dispose(): void {
    this.clear()
    this.#unfinished.clear()
  }
}

function keyOf({ id, filePath, lineNumber }: Pick<UnfinishedComment, 'id' | 'filePath' | 'lineNumber'>): string {
  return id ?? `${lineNumber} ${filePath}`
}
