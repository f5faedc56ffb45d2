import { runInAction } from 'mobx'
import type { editor } from 'monaco-editor/editor'

import { errorMessage } from '#shared/error-message.ts'

import { bufferUriOf, getMonacoLanguageId, toDiskUri } from '../model-addresses/index.ts'
import { toEditorText, toFileText } from './file-form.ts'
import { readFile, textOnDisk, writeFile, type FileOnDisk, type Stamp } from './file-on-disk.ts'
import type { KeptText, KeptTexts } from './kept-texts.ts'
import { modelStates } from './model-states.ts'
import { makeTextModel, replaceText, type Monaco, type TextModel } from './text-buffer.ts'
import type { FileAddress } from './types.ts'

/** How long after the last key unsaved text is stored for the next start. */
const REST_MS = 300

/**
 * A file that can be edited. It keeps the text on disk, which agents can change at any time, apart from the person's
 * text. Neither replaces the other without the person's consent.
 */
export class FileModel {
  /** The scroll and cursor position that the person left. */
  viewState: editor.ICodeEditorViewState | null = null
  /** The file's stamp when it was last read. */
  stamp: Stamp | undefined
  #file: FileAddress
  readonly #keptTexts: KeptTexts
  #onDisk: FileOnDisk | undefined
  /** The file's text when both texts were last equal, or when the person last chose one of them. */
  #base: { hash: string; text?: string } = { hash: '' }
  /** The text while there is no `TextModel`, which is created when an editor first needs it. */
  #text: string | undefined
  #model: TextModel | undefined
  /** The last text in the file's own format, from which its line endings are taken. */
  #fileText = ''
  /** Size of the text that the person saved last. */
  #ownBytes = 0
  #kept: KeptText | undefined
  #turn: Promise<unknown> = Promise.resolve()
  #nextReading: Promise<void> | undefined
  #restTimer: ReturnType<typeof setTimeout> | undefined
  #isDisposed = false

  constructor(file: FileAddress, keptTexts: KeptTexts) {
    this.#file = file
    this.#keptTexts = keptTexts
    runInAction(() => modelStates.status.set(this.#diskUri, 'loading'))
  }

  get file(): FileAddress {
    return this.#file
  }

  get uri(): string {
    return bufferUriOf(this.#file)
  }

  get #diskUri(): string {
    return toDiskUri(this.uri)
  }

  /** Undefined while there is no text to show. */
  get text(): string | undefined {
    return this.#text === undefined ? undefined : (this.#model?.getValue() ?? this.#text)
  }

  get hasText(): boolean {
    return this.#text !== undefined
  }

  /** Whether the text contains changes by the person that are not on disk. */
  get isTyped(): boolean {
    const { text } = this
    if (text === undefined) return false
    return text !== this.#base.text && !(this.#onDisk?.kind === 'text' && text === this.#onDisk.text)
  }

  /** Whether the file was also changed by others, and the person has not chosen a version yet. */
  get hasConflict(): boolean {
    return this.isTyped && this.#onDisk?.kind !== 'missing' && this.#onDisk?.hash !== this.#base.hash
  }

  /** Reads the file again. */
  read(): Promise<void> {
    // A read that is already running may return an older text, so another one is queued.
    this.#nextReading ??= this.#inTurn(async () => {
      this.#nextReading = undefined
      try {
        await this.#read()
      } catch (error) {
        // If the file was read before, its last text stays and the next read may succeed.
        if (!this.#onDisk) this.#fail(errorMessage(error))
      }
    })
    return this.#nextReading
  }

  /** Rejects when the file can't be written. Never overwrites a text that the person has not seen. */
  save(): Promise<'saved' | 'conflict'> {
    return this.#inTurn(async () => {
      if (!this.isTyped && this.#onDisk?.kind === 'text') return 'saved'
      await this.#read()
      const { text } = this
      if (this.hasConflict) return 'conflict'
      if (text === undefined || (!this.isTyped && this.#onDisk?.kind !== 'missing')) return 'saved'
      // Later edits become a separate undo step.
      this.#model?.pushStackElement()
      const fileText = toFileText(text, this.#fileText)
      this.#ownBytes = await writeFile(this.file, fileText)
      modelStates.saveTimes.set(this.uri, performance.now())
      this.#fileText = fileText
      this.#onDisk = this.#base = textOnDisk(fileText)
      this.#publish()
      this.rest()
      return 'saved'
    })
  }

  /** Call this when the person has chosen the text on disk. Undo restores their own text. */
  acceptIncoming(): void {
    this.#takeOver()
    this.#publish()
    this.rest()
  }

  /** Call this when the person has chosen their own text. It is then saved. */
  keepOwn(): Promise<'saved' | 'conflict'> {
    if (this.#onDisk) this.#base = this.#onDisk
    return this.save()
  }

  /**
   * Called when typing pauses. Stores unsaved text for the next start, or takes over the text on disk if there is none.
   */
  rest(): void {
    clearTimeout(this.#restTimer)
    if (this.#isDisposed) return
    const { text } = this
    if (text !== undefined && this.isTyped) {
      const typedOver = this.#base.hash
      if (text === this.#kept?.text && typedOver === this.#kept.typedOver) return
      this.#kept = { text, typedOver }
      this.#keptTexts.keep(this.file, this.#kept)
    } else if (this.#onDisk) {
      this.#follow()
      if (this.#kept) this.#keptTexts.forget(this.file)
      this.#kept = undefined
    }
  }

  /** Call this after the file was renamed. Unsaved text is kept and can still be undone. */
  moveTo(filePath: string): void {
    const { text } = this
    this.#forgetStates()
    if (getMonacoLanguageId(filePath) !== getMonacoLanguageId(this.#file.filePath)) {
      this.#model?.dispose()
      this.#model = undefined
      this.#text = text
    }
    this.#file = { ...this.#file, filePath }
    this.#countChange()
    this.#publish()
  }

  /** Discards the person's changes. */
  discard(): void {
    this.#base = { hash: '' }
    this.#setText(undefined)
    this.rest()
    this.#publish()
  }

  getTextModel(monaco: Monaco): TextModel | undefined {
    const { text } = this
    if (text === undefined || this.#model) return text === undefined ? undefined : this.#model
    // Restored text is applied as an edit, so that it can be undone.
    const original = this.#onDisk?.kind === 'text' ? this.#onDisk.text : text
    this.#model = makeTextModel(monaco, original, this.file.filePath, this.uri)
    if (text !== original) replaceText(this.#model, text)
    this.#model.onDidChangeContent(() => {
      this.#countChange()
      this.#publish()
      clearTimeout(this.#restTimer)
      this.#restTimer = setTimeout(() => this.rest(), REST_MS)
    })
    return this.#model
  }

  dispose(): void {
    this.#isDisposed = true
    clearTimeout(this.#restTimer)
    this.#model?.dispose()
    this.#forgetStates()
  }

  #forgetStates(): void {
    runInAction(() => {
      const { status, totalSizes, failures, readOnlyReasons, dirtyUris, conflictUris, goneUris, versions } = modelStates
      for (const states of [status, totalSizes, failures]) states.delete(this.#diskUri)
      for (const states of [readOnlyReasons, dirtyUris, conflictUris, goneUris, versions]) states.delete(this.uri)
    })
  }

  /** Runs reads and saves one after another, so that no outdated answer is used. */
  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#turn.then(work)
    this.#turn = result.catch(() => {})
    return result
  }

  async #read(): Promise<void> {
    const isFirst = !this.#onDisk
    const [{ onDisk, stamp }, kept] = await Promise.all([
      readFile(this.file, this.#ownBytes),
      isFirst ? this.#keptTexts.find(this.file) : undefined,
    ])
    if (this.#isDisposed) return
    this.stamp = stamp
    const wasTyped = this.isTyped
    this.#onDisk = onDisk
    if (onDisk.kind === 'text') this.#fileText = onDisk.fileText
    if (!wasTyped) this.#follow()
    if (kept) this.#putBack(kept)
    this.#publish()
  }

  /**
   * Restores unsaved text from the last start. If the file has changed since, there is a conflict and the person has to
   * choose.
   */
  #putBack(kept: KeptText): void {
    this.#kept = kept
    if (kept.typedOver !== this.#base.hash) this.#base = { hash: kept.typedOver ?? '' }
    this.#setText(toEditorText(kept.text))
    this.rest()
  }

  #follow(): void {
    if (this.#onDisk?.hash !== this.#base.hash) this.#takeOver()
  }

  #takeOver(): void {
    const onDisk = this.#onDisk
    // When the file was deleted, its text stays and can be saved again.
    if (!onDisk || onDisk.kind === 'missing') return
    this.#base = onDisk
    this.#setText(onDisk.kind === 'text' ? onDisk.text : undefined)
  }

  #setText(text: string | undefined): void {
    this.#text = text
    if (this.#model && text !== undefined) replaceText(this.#model, text)
    else this.#countChange()
  }

  #countChange(): void {
    const { versions } = modelStates
    runInAction(() => versions.set(this.uri, (versions.get(this.uri) ?? 0) + 1))
  }

  #publish(): void {
    if (this.#isDisposed) return
    const { status, totalSizes, failures, readOnlyReasons, dirtyUris, conflictUris, goneUris } = modelStates
    const onDisk = this.#onDisk
    const { isTyped } = this
    runInAction(() => {
      if (isTyped) dirtyUris.add(this.uri)
      else dirtyUris.delete(this.uri)
      if (!onDisk) return
      if (this.hasConflict) conflictUris.add(this.uri)
      else conflictUris.delete(this.uri)
      if (onDisk.kind === 'missing') goneUris.add(this.uri)
      else goneUris.delete(this.uri)
      failures.delete(this.#diskUri)
      status.set(this.#diskUri, onDisk.kind === 'text' || isTyped ? 'ready' : onDisk.kind)
      if (onDisk.kind === 'too-large') totalSizes.set(this.#diskUri, onDisk.totalSize)
      else totalSizes.delete(this.#diskUri)
      if (onDisk.kind === 'text' && onDisk.whyReadOnly) readOnlyReasons.set(this.uri, onDisk.whyReadOnly)
      else readOnlyReasons.delete(this.uri)
    })
  }

  #fail(reason: string): void {
    if (this.#isDisposed) return
    runInAction(() => {
      modelStates.status.set(this.#diskUri, 'error')
      modelStates.failures.set(this.#diskUri, reason)
    })
  }
}
