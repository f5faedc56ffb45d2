import { lstatSync } from 'node:fs'
import { join, posix } from 'node:path'

import type { WatchEvent } from '#shared/events.ts'

import type { FolderWatch } from './folder-watch.ts'
import { attempt } from './list.ts'
import { TimeSlices } from './time-slices.ts'
import { watchEachFolder } from './watch-each-folder.ts'
import { watchNatively } from './watch-natively.ts'

export interface WatchFolderOptions {
  /** Changes in folders with these names are ignored. */
  ignoredNames?: readonly string[]
  /**
   * Whether a folder, given by its path below the watched one, need not be watched. This saves watches on Linux, where
   * their number is limited. Elsewhere changes in such folders are still reported.
   */
  isNeedless?: (path: string) => boolean
  /** Changes are reported together, after this many milliseconds without another one. */
  quietMs?: number
  /**
   * Gets each changed path once, with its latest state. A file that was replaced by another counts as created. After
   * changes were missed, it gets the watched folder itself as "missed".
   */
  onChanges: (changes: WatchEvent[]) => void
  /** Changes may be missed from now on, mostly because the system allows no more watches. */
  onError?: (error: Error) => void
}

/** Watches a folder of this machine with all that lies below it. Paths are relative to it. */
export function watchFolder(folder: string, options: WatchFolderOptions): FolderWatch {
  const { isNeedless, quietMs = 50, onChanges, onError = () => {} } = options
  const ignoredNames = new Set(options.ignoredNames)
  const exceptions = new Set<string>()
  const batches = new Batches(folder, quietMs, onChanges)
  const watch = (process.platform === 'linux' ? watchEachFolder : watchNatively)(folder, {
    ignoredNames,
    exceptions,
    isNeedless,
    touch: (path, what) => batches.add(path, what),
    onMissed: () => onChanges([{ type: 'missed', entryType: 'directory', path: '' }]),
    onError,
  })
  // Callers that ignore `ready` must not cause an unhandled rejection.
  watch.ready.catch(() => {})
  return {
    ready: watch.ready,
    async include(folders) {
      const added = folders.filter(path => ignoredNames.has(posix.basename(path)) && !exceptions.has(path))
      for (const path of added) exceptions.add(path)
      if (added.length > 0) await watch.include(added)
    },
    close() {
      batches.close()
      watch.close()
    },
  }
}

/** If changes never pause, as in a log file, they are reported after this many times `quietMs`. */
const MAX_QUIET_TIMES = 10

/** Collects changed paths until no more arrive, then looks up the state of each. */
class Batches {
  readonly #folder: string
  readonly #quietMs: number
  readonly #onChanges: (changes: WatchEvent[]) => void
  #touched = new Map<string, 'entry' | 'content'>()
  #timer?: NodeJS.Timeout
  #latest = 0
  #isTelling = false
  #isClosed = false

  constructor(folder: string, quietMs: number, onChanges: (changes: WatchEvent[]) => void) {
    this.#folder = folder
    this.#quietMs = quietMs
    this.#onChanges = onChanges
  }

  add(path: string, what: 'entry' | 'content'): void {
    if (this.#isClosed) return
    if (what === 'entry' || !this.#touched.has(path)) this.#touched.set(path, what)
    if (!this.#isTelling) this.#wait()
  }

  close(): void {
    this.#isClosed = true
    clearTimeout(this.#timer)
  }

  #wait(): void {
    if (!this.#timer) {
      this.#latest = performance.now() + MAX_QUIET_TIMES * this.#quietMs
      this.#timer = setTimeout(() => void this.#tell(), this.#quietMs)
    } else if (performance.now() < this.#latest) {
      this.#timer.refresh()
    }
  }

  async #tell(): Promise<void> {
    const touched = this.#touched
    this.#touched = new Map()
    this.#timer = undefined
    this.#isTelling = true
    const slices = new TimeSlices()
    const changes: WatchEvent[] = []
    for (const [path, what] of touched) {
      if (slices.isOver) await slices.pause()
      const stats = attempt(() => lstatSync(join(this.#folder, path)))
      const entryType = stats?.isDirectory() ? 'directory' : 'file'
      if (stats) changes.push({ type: what === 'entry' ? 'create' : 'modify', entryType, path })
      // Deleted entries are reported by their folder, so an earlier change of content is ignored.
      else if (what === 'entry') changes.push({ type: 'delete', entryType, path })
    }
    this.#isTelling = false
    if (this.#isClosed) return
    if (this.#touched.size > 0) this.#wait()
    if (changes.length > 0) this.#onChanges(changes)
  }
}
