import type { editor } from 'monaco-editor/editor'

import { refsEqual, type GitRef } from '#shared/git.ts'
import { isWithin } from '#shared/paths.ts'

import { bufferUriOf, toDiskUri, toGitUri } from '../model-addresses/index.ts'
import { modelStates } from '../model-states/index.ts'
import { FileModel } from './file-model.ts'
import { GitModel } from './git-model.ts'
import { KeptTexts } from './kept-texts.ts'
import { lookForChanges } from './look-for-changes.ts'
import type { Monaco, TextModel } from './text-buffer.ts'
import type { FileAddress, ModelHandle, WorkingCopy } from './types.ts'

/** A file that is opened again within this time is as the person left it, with all that can be undone. */
const KEEP_MS = 60_000

interface Entry {
  model: FileModel | GitModel
  holders: number
  loaded: Promise<void>
  /** Since when nobody holds it, in milliseconds since 1970. */
  leftAt: number
}

/** The texts of all open files and diffs. It does not load the code editor, which comes with the first of its views. */
export class MonacoModelRegistry {
  readonly #entries = new Map<string, Entry>()
  readonly #keptTexts = new KeptTexts()

  /** With a ref, the text is the one that git has there; without, the file's own, which can be edited. */
  registerModel(file: FileAddress, ref?: GitRef): ModelHandle {
    const bufferUri = bufferUriOf(file)
    const uri = ref ? toGitUri(bufferUri, ref) : bufferUri
    this.#forgetOld()
    let entry = this.#entries.get(uri)
    if (!entry) {
      const model = ref ? new GitModel(file, ref) : new FileModel(file, this.#keptTexts)
      entry = { model, holders: 0, loaded: model.read(), leftAt: 0 }
      this.#entries.set(uri, entry)
    } else if (entry.holders === 0) {
      // Nobody has followed it since.
      entry.loaded = entry.model.read()
    }
    const held = entry
    held.holders++
    let isReleased = false
    const release = () => {
      if (isReleased) return
      isReleased = true
      held.holders--
      if (held.holders > 0) return
      held.leftAt = Date.now()
      if (held.model instanceof FileModel) held.model.rest()
      this.#forgetOld()
    }
    return { uri, loaded: held.loaded, release }
  }

  /**
   * The text as it is now, typed text included, without a byte-order mark and with "\n" at the end of lines.
   * Undefined while there is none. Who observes it hears of each change.
   */
  getValue(uri: string): string | undefined {
    modelStates.versions.get(uri)
    modelStates.status.get(toDiskUri(uri))
    return this.#entries.get(uri)?.model.text
  }

  /** Whether there is something to show. Who observes it hears when that changes. */
  hasText(uri: string): boolean {
    modelStates.status.get(toDiskUri(uri))
    return this.#entries.get(uri)?.model.hasText ?? false
  }

  /** For an editor. Undefined while there is no text. */
  getModelByUri(uri: string, monaco: Monaco): TextModel | undefined {
    return this.#entries.get(uri)?.model.getTextModel(monaco)
  }

  /** Shows a file in an editor, where the person left it. Returns a function that takes it out and remembers the place. */
  attach(codeEditor: editor.IStandaloneCodeEditor, uri: string, monaco: Monaco): () => void {
    const model = this.#fileModel(uri)
    codeEditor.setModel(model?.getTextModel(monaco) ?? null)
    if (model?.viewState) codeEditor.restoreViewState(model.viewState)
    return () => {
      if (model && codeEditor.getModel()) model.viewState = codeEditor.saveViewState()
      codeEditor.setModel(null)
    }
  }

  /** Marks the files of a working copy in which unsaved text waits since the last start. */
  loadKeptTexts(copy: WorkingCopy): void {
    this.#keptTexts.load(copy).catch(() => {
      // Whoever opens a file asks again.
    })
  }

  /** Fails with the reason when the file can't be written. After a conflict, the person has to choose: `resolveConflict`. */
  async saveFile(uri: string): Promise<'saved' | 'conflict'> {
    return (await this.#fileModel(uri)?.save()) ?? 'saved'
  }

  /** True takes the file as it is on the disk, false writes the person's text over it. */
  async resolveConflict(uri: string, accept: boolean): Promise<'saved' | 'conflict'> {
    const model = this.#fileModel(uri)
    if (accept) model?.acceptIncoming()
    return (accept ? undefined : await model?.keepOwn()) ?? 'saved'
  }

  /** Follows a file that the person sees, beyond what is told of it. Returns a function that stops that. */
  lookAfter(file: FileAddress): () => void {
    const { uri, loaded, release } = this.registerModel(file)
    const model = this.#fileModel(uri)!
    const stop = lookForChanges(file, { firstRead: loaded, getStamp: () => model.stamp, read: () => model.read() })
    return () => {
      stop()
      release()
    }
  }

  /** After a file or a folder was renamed: text that is not saved goes along, and all that can be undone. */
  moveFiles(copy: WorkingCopy, from: string, to: string): Promise<void> {
    for (const [uri, entry] of this.#entriesWithin(copy, from)) {
      this.#entries.delete(uri)
      entry.model.moveTo(to + entry.model.file.filePath.slice(from.length))
      this.#entries.set(entry.model.uri, entry)
    }
    return this.#keptTexts.move(copy, from, to)
  }

  /** The person gave up what was typed in a file, or in any file of a folder. */
  discardText(copy: WorkingCopy, path: string): Promise<void> {
    for (const [, { model }] of this.#entriesWithin(copy, path)) model.discard()
    return this.#keptTexts.forgetAll(copy, path)
  }

  findDiskUris({ workspaceId, filePath }: { workspaceId: string; filePath: string }): string[] {
    const uri = bufferUriOf({ workspaceId, filePath })
    return this.#entries.has(uri) ? [toDiskUri(uri)] : []
  }

  findGitUris(wanted: { workspaceId?: string; projectId?: string; refKind?: GitRef['kind']; ref?: GitRef }): string[] {
    const { workspaceId, projectId, refKind, ref } = wanted
    return [...this.#entries.values()].flatMap(({ model }) => {
      if (model instanceof FileModel) return []
      const isMeant =
        (workspaceId === undefined || model.file.workspaceId === workspaceId) &&
        (projectId === undefined || model.file.projectId === projectId) &&
        (refKind === undefined || model.ref.kind === refKind) &&
        (ref === undefined || refsEqual(model.ref, ref))
      return isMeant ? [model.uri] : []
    })
  }

  findFailedUris(): string[] {
    return [...modelStates.failures.keys()]
  }

  /** Reads a text again. Never touches what the person has typed. */
  async invalidateModel(uri: string): Promise<void> {
    const entry = this.#entries.get(uri.replace(/^disk:/, 'file:'))
    // What nobody shows is read when somebody comes back to it.
    if (entry && entry.holders > 0) await entry.model.read()
  }

  /** What was typed in the last moment is kept, too, when the window goes. */
  keepAll(): void {
    for (const { model } of this.#entries.values()) if (model instanceof FileModel) model.rest()
  }

  #fileModel(uri: string): FileModel | undefined {
    const model = this.#entries.get(uri)?.model
    return model instanceof FileModel ? model : undefined
  }

  #entriesWithin(copy: WorkingCopy, path: string): Array<[uri: string, Entry & { model: FileModel }]> {
    return [...this.#entries].filter((entry): entry is [string, Entry & { model: FileModel }] => {
      const { model } = entry[1]
      return model instanceof FileModel && isSameCopy(model.file, copy) && isWithin(model.file.filePath, path)
    })
  }

  /** What is not saved stays, however long nobody looks. */
  #forgetOld(): void {
    for (const [uri, { model, holders, leftAt }] of this.#entries) {
      if (holders > 0 || Date.now() - leftAt < KEEP_MS || (model instanceof FileModel && model.isTyped)) continue
      model.dispose()
      this.#entries.delete(uri)
    }
  }
}

export const modelRegistry = new MonacoModelRegistry()

function isSameCopy(a: WorkingCopy, b: WorkingCopy): boolean {
  return a.projectId === b.projectId && a.workspaceId === b.workspaceId
}
