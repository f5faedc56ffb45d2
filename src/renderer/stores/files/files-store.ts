import { makeAutoObservable, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'
import { fsWatchEventChannel, type WatchEvent } from '#shared/events.ts'

import { Resource } from '../../core/resource/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { onHostConnected } from '../../core/ssh-connections/index.ts'
import { fileErrorMessage } from './file-error.ts'
import { isExcluded, type FileNode } from './file-node.ts'
import { FileTree } from './file-tree.ts'
import { FolderQueue } from './folder-queue.ts'

const WATCH_LABEL = 'filetree'

/** While a large folder is read, those who look hear of it so often. */
const BUMP_MS = 50
/** Opening a file opens all folders above it, one by one. */
const WATCH_PATHS_MS = 300

/** The files of one workspace, also those in folders that nobody has opened: a search finds them. */
export class FilesStore {
  /** Whoever reads it hears of news. The tree itself is changed in place, which nobody hears of. */
  readonly tree: Resource<FileTree>
  readonly #files = new FileTree()
  readonly #queue = new FolderQueue(folder => this.#read(folder))
  readonly #place: readonly [projectId: string, workspaceId: string]
  #openedFolders: ReadonlySet<string> = new Set()
  /** Empty until the first are watched. */
  #watchedFolders: ReadonlySet<string> = new Set()
  #rootError: string | undefined
  #isDisposed = false
  #bumpTimer: ReturnType<typeof setTimeout> | undefined
  #watchTimer: ReturnType<typeof setTimeout> | undefined

  constructor(projectId: string, workspaceId: string) {
    this.#place = [projectId, workspaceId]
    this.tree = new Resource(
      () => this.#load(),
      [
        { kind: 'event', subscribe: this.#watch, onEvent: (changes: WatchEvent[]) => this.#apply(changes) },
        { kind: 'event', subscribe: onHostConnected, onEvent: 'reload' },
      ],
    )
    makeAutoObservable(this, {
      tree: false,
      nodes: false,
      childIndex: false,
      loadedPaths: false,
      pendingPaths: false,
      loadDir: false,
    })
  }

  get nodes(): ReadonlyMap<string, FileNode> {
    return (this.tree.data ?? this.#files).nodes
  }

  /** The paths of what lies in a folder, the top one being null: folders first, then by name. */
  get childIndex(): ReadonlyMap<string | null, readonly string[]> {
    return (this.tree.data ?? this.#files).childIndex
  }

  get loadedPaths(): ReadonlySet<string> {
    return this.#files.loadedPaths
  }

  get pendingPaths(): ReadonlySet<string> {
    return this.#queue.folders
  }

  get isLoading(): boolean {
    return this.tree.loading
  }

  /** Why there is nothing to show. `loadDir('', true)` tries again. */
  get error(): string | undefined {
    return this.tree.data ? undefined : this.tree.error
  }

  startWatching(): void {
    this.tree.start()
  }

  /** Reads a folder's own entries, unless they are known. */
  async loadDir(path: string, force = false): Promise<void> {
    if (force || !this.loadedPaths.has(path)) await this.#queue.hurry(path)
  }

  /** Adds the folders in which a file lies to the expanded ones. */
  async revealFile(filePath: string, expandedPaths: Set<string>): Promise<void> {
    const names = filePath.split('/').slice(0, -1)
    const folders = names.map((_, index) => names.slice(0, index + 1).join('/'))
    for (const folder of folders) await this.loadDir(folder)
    runInAction(() => {
      for (const folder of folders) expandedPaths.add(folder)
      this.#bump()
    })
  }

  /** On an SSH host only these are looked at for changes, again and again. What came into them before is read now. */
  setOpenedFolders(paths: Iterable<string>): void {
    const before = this.#openedFolders
    this.#openedFolders = new Set(paths)
    for (const path of this.#openedFolders) if (!before.has(path)) void this.#queue.hurry(path)
    clearTimeout(this.#watchTimer)
    this.#watchTimer = setTimeout(() => void this.#watchFolders(), WATCH_PATHS_MS)
  }

  dispose(): void {
    this.#isDisposed = true
    clearTimeout(this.#bumpTimer)
    clearTimeout(this.#watchTimer)
    this.#queue.clear()
    this.tree.dispose()
  }

  async #load(): Promise<FileTree> {
    await this.#queue.hurry('')
    if (this.#rootError !== undefined) throw new Error(this.#rootError)
    return this.#files
  }

  async #read(folder: string): Promise<void> {
    const error = await this.#list(folder).catch(errorMessage)
    if (folder === '') this.#rootError = error
  }

  /** Returns the reason when the folder can't be read. */
  async #list(folder: string): Promise<string | undefined> {
    const result = await rpc.fs.listFiles(...this.#place, folder || '.', { includeHidden: true })
    if (!result.success) return fileErrorMessage(result.error)
    // It may have gone while it was read.
    if (this.#isDisposed || (folder !== '' && this.#files.nodes.get(folder)?.type !== 'directory')) return undefined
    const { entries, truncated } = result.data
    const isWatched = this.#watchedFolders.size > 0
    const known = new Set(truncated ? [] : this.#files.childrenOf(folder || null))
    for (const { path, type, mtime } of entries) {
      known.delete(path)
      if (isExcluded(path)) continue
      this.#files.add(path, type === 'dir' ? 'directory' : 'file', mtime)
      if (type === 'dir' && isWatched && !this.loadedPaths.has(path)) void this.#queue.add(path)
    }
    for (const path of known) this.#files.remove(path)
    this.#files.loadedPaths.add(folder)
    this.#bumpTimer ??= setTimeout(() => this.#bump(), BUMP_MS)
    return undefined
  }

  #bump(): void {
    clearTimeout(this.#bumpTimer)
    this.#bumpTimer = undefined
    this.#files.sort()
    this.tree.setValue(this.#files)
  }

  readonly #watch = (handler: (changes: WatchEvent[]) => void) => {
    void this.#watchFolders()
    const stop = events.on(fsWatchEventChannel, ({ workspaceId, events: changes }) => {
      if (workspaceId === this.#place[1]) handler(changes)
    })
    return () => {
      stop()
      rpc.fs.watchStop(...this.#place, WATCH_LABEL).catch(() => {})
    }
  }

  /** What came into a folder before it was watched is told by nobody: it is read again then. */
  async #watchFolders(): Promise<void> {
    const folders = ['', ...this.#openedFolders]
    await rpc.fs.watchSetPaths(...this.#place, folders, WATCH_LABEL).catch(() => {})
    if (this.#isDisposed) return
    const before = this.#watchedFolders
    this.#watchedFolders = new Set(folders)
    const unseen = before.size === 0 ? [...folders, ...this.loadedPaths] : folders.filter(path => !before.has(path))
    for (const folder of unseen) void this.#queue.add(folder)
  }

  #apply(changes: WatchEvent[]): void {
    const isNews = changes.map(({ type, path, oldPath, entryType }) => {
      if (type === 'delete') return this.#files.remove(path)
      if (type === 'modify') return this.#touch(path, entryType)
      const isMoved = oldPath !== undefined && this.#files.remove(oldPath)
      return this.#addNew(path, entryType) || isMoved
    })
    if (isNews.includes(true)) this.#bump()
  }

  #touch(path: string, entryType: WatchEvent['entryType']): boolean {
    const isKnown = this.#files.nodes.has(path)
    if (isKnown) this.#files.add(path, entryType, Date.now())
    return isKnown
  }

  #addNew(path: string, entryType: WatchEvent['entryType']): boolean {
    const folder = path.slice(0, Math.max(path.lastIndexOf('/'), 0))
    // It may have come after that folder was read, and yet before the answer.
    if (this.#queue.isRunning(folder)) void this.#queue.add(folder)
    if (!this.loadedPaths.has(folder) || isExcluded(path)) return false
    // Another folder may have taken the place of one that is known.
    if (entryType === 'directory') void this.#queue.add(path)
    return this.#files.add(path, entryType)
  }
}
