import { autorun, compareStructural, makeAutoObservable, observable, reaction, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import { buildMonacoModelPath, getFileKind, toDiskUri } from '../model-addresses/index.ts'
import { modelStates, lookForChanges, modelRegistry, type WorkingCopy } from '../models/index.ts'
import { getDefaultRenderer, type TabManagerStore } from '../tabs/index.ts'
import { saveAndAsk } from './save-and-ask.ts'

/** The saved state of a task's editor. */
export interface EditorViewSnapshot {
  /** The expanded folders of the file tree. */
  expandedPaths?: string[]
  ownFolders?: string[]
}

/** The files that are open in a task's tabs. Paths are relative to the task's folder. */
export class FileModelLifecycleStore {
  /** The expanded folders of the file tree, which changes this set itself. */
  readonly expandedPaths = observable.set<string>()
  /** Folders that the person made here, and that are shown although they are named like the output of tools. */
  readonly ownFolders = observable.set<string>()
  readonly #copy: WorkingCopy
  readonly #tabs: TabManagerStore
  /** Functions that release the open files, by path. */
  readonly #open = new Map<string, () => void>()
  #stopLooking = () => {}
  readonly #stops: (() => void)[]

  constructor(tabs: TabManagerStore, copy: WorkingCopy) {
    this.#tabs = tabs
    this.#copy = copy
    makeAutoObservable(this, { expandedPaths: false, ownFolders: false, hasUnsavedText: false, savedSince: false })
    modelRegistry.loadKeptTexts(copy)
    this.#stops = [
      reaction(
        () => tabs.openFilePaths,
        paths => this.#follow(paths),
        { fireImmediately: true, equals: compareStructural },
      ),
      reaction(
        () => this.#seenPath,
        path => this.#lookAfter(path),
        { fireImmediately: true },
      ),
      autorun(() => tabs.openFilePaths.forEach(path => this.#chooseRenderer(path))),
    ]
  }

  get snapshot(): EditorViewSnapshot {
    return { expandedPaths: [...this.expandedPaths], ownFolders: [...this.ownFolders] }
  }

  restoreSnapshot({ expandedPaths, ownFolders }: EditorViewSnapshot): void {
    if (expandedPaths) this.expandedPaths.replace(expandedPaths)
    if (ownFolders) this.ownFolders.replace(ownFolders)
  }

  /** Whether a file has unsaved text, even if its tab is closed. */
  hasUnsavedText(path: string): boolean {
    return modelStates.dirtyUris.has(this.#uriOf(path))
  }

  /** The paths of all files with unsaved text. */
  get unsavedPaths(): string[] {
    return this.#pathsOf([...modelStates.dirtyUris])
  }

  /** The paths of all files that were saved after this time of `performance.now()`. */
  savedSince(time: number): string[] {
    return this.#pathsOf([...modelStates.saveTimes].flatMap(([uri, saved]) => (saved > time ? uri : [])))
  }

  /**
   * Shows an error if it fails, and asks which version to keep if others have changed the file. Returns whether it was
   * saved.
   */
  saveFile(path: string): Promise<boolean> {
    return saveAndAsk(this.#uriOf(path), path)
  }

  /** Saves the files of all tabs, including diffs that were edited. */
  async saveAllFiles(): Promise<void> {
    const paths = [...this.#tabs.entries.values()].flatMap(tab =>
      tab.kind === 'file' || (tab.kind === 'diff' && tab.diffGroup === 'disk') ? [tab.path] : [],
    )
    const unsaved = [...new Set(paths)].filter(path => this.hasUnsavedText(path))
    await Promise.all(unsaved.map(path => this.#loadAndSave(path)))
  }

  /**
   * Saves files that are about to be committed. A file that was deleted is not created again, and its text stays
   * unsaved. Returns whether all others were saved.
   */
  async saveForCommit(paths: string[]): Promise<boolean> {
    const isGone = (path: string) => modelStates.goneUris.has(this.#uriOf(path))
    const saved = await Promise.all(paths.map(path => this.#loadAndSave(path, isGone)))
    return saved.every(Boolean)
  }

  /** Reads a text again that could not be read. */
  async readAgain(path: string): Promise<void> {
    await modelRegistry.invalidateModel(this.#uriOf(path))
  }

  /** Call this after a file or folder was renamed. Updates the tabs and keeps unsaved text. */
  async moveFiles(from: string, to: string): Promise<void> {
    const moved = modelRegistry.moveFiles(this.#copy, from, to)
    this.#tabs.moveFiles(from, to)
    await moved
  }

  /** Discards the unsaved text of a file, or of all files in a folder. */
  async discardText(path: string): Promise<void> {
    await modelRegistry.discardText(this.#copy, path)
  }

  dispose(): void {
    for (const stop of this.#stops) stop()
    this.#stopLooking()
    for (const release of this.#open.values()) release()
    this.#open.clear()
  }

  /** The path of the file that is currently visible. */
  get #seenPath(): string | undefined {
    const { isVisible, activeFilePath, activeDiffEntry } = this.#tabs
    if (!isVisible) return undefined
    if (activeFilePath !== null) return activeFilePath
    return activeDiffEntry?.diffGroup === 'disk' && isText(activeDiffEntry.path) ? activeDiffEntry.path : undefined
  }

  async #loadAndSave(filePath: string, isLeftOut = (_path: string) => false): Promise<boolean> {
    // A file that was not shown since the start has not been loaded yet.
    const { loaded, release } = modelRegistry.registerModel({ ...this.#copy, filePath })
    try {
      await loaded
      return isLeftOut(filePath) || (await this.saveFile(filePath))
    } finally {
      release()
    }
  }

  #uriOf(path: string): string {
    return buildMonacoModelPath(this.#tabs.modelRootPath, path)
  }

  /** The paths of those texts that belong to this task. */
  #pathsOf(uris: string[]): string[] {
    const root = this.#uriOf('')
    return uris.flatMap(uri =>
      uri.startsWith(root) ? uri.slice(root.length).split('/').map(decodeURIComponent).join('/') : [],
    )
  }

  #follow(paths: readonly string[]): void {
    for (const [path, release] of this.#open) {
      if (paths.includes(path)) continue
      this.#open.delete(path)
      release()
    }
    for (const path of paths) {
      if (this.#open.has(path) || !isText(path)) continue
      this.#open.set(path, modelRegistry.registerModel({ ...this.#copy, filePath: path }).release)
    }
  }

  #lookAfter(path: string | undefined): void {
    this.#stopLooking()
    this.#stopLooking = () => {}
    if (path === undefined) return
    if (isText(path)) this.#stopLooking = modelRegistry.lookAfter({ ...this.#copy, filePath: path })
    else if (getFileKind(path) === 'image') this.#stopLooking = this.#lookAfterImage(path)
  }

  #lookAfterImage(path: string): () => void {
    let seen: string | undefined
    return lookForChanges(
      { ...this.#copy, filePath: path },
      {
        getStamp: () => seen,
        read: async stamp => {
          // After a lost connection, for example, the next look tries again.
          seen = (await this.#readImage(path)) ? stamp : undefined
        },
      },
    )
  }

  /** Returns false if nobody could say what is in the file. */
  async #readImage(path: string): Promise<boolean> {
    const { projectId, workspaceId } = this.#copy
    try {
      const image = dataOf(await rpc.fs.readImage(projectId, workspaceId, path))
      if (image.success) this.#tabs.setImageContent(path, image.dataUrl)
      else this.#tabs.setImageContent(path, '', image.error)
      return true
    } catch (error) {
      this.#tabs.setImageContent(path, '', errorMessage(error))
      return false
    }
  }

  /** Replaces the editor by an explanation while the file can't be shown as text. */
  #chooseRenderer(path: string): void {
    if (!isText(path)) return
    const uri = this.#uriOf(path)
    const status = modelStates.status.get(toDiskUri(uri))
    const totalSize = modelStates.totalSizes.get(toDiskUri(uri))
    const hasText = modelRegistry.hasText(uri)
    runInAction(() => {
      if (status === 'too-large') {
        if (totalSize !== undefined) this.#tabs.setFileTotalSize(path, totalSize)
        this.#tabs.updateRenderer(path, () => ({ kind: 'too-large' }))
      } else if ((status === 'missing' || status === 'error') && !hasText) {
        this.#tabs.updateRenderer(path, () => ({ kind: 'file-error' }))
      } else if (status === 'ready') {
        const isNotice = (kind: string) => kind === 'too-large' || kind === 'file-error'
        this.#tabs.updateRenderer(path, renderer =>
          isNotice(renderer.kind) ? getDefaultRenderer(getFileKind(path)) : renderer,
        )
      }
    })
  }
}

function isText(path: string): boolean {
  return !['image', 'binary'].includes(getFileKind(path))
}
