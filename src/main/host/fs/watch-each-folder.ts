import { existsSync, lstatSync, readdirSync, watch, type FSWatcher } from 'node:fs'
import { basename, join } from 'node:path'

import type { FolderWatch, SystemWatchOptions } from './folder-watch.ts'
import { attempt } from './list.ts'
import { TimeSlices } from './time-slices.ts'

interface Folder {
  path: string
  watcher: FSWatcher
  /** The watched folders in it, by name. */
  folders: Map<string, Folder>
  isOpen: boolean
}

/** Errors of folders that were deleted meanwhile or may not be read. They are ignored. */
const HARMLESS = new Set(['ENOENT', 'ENOTDIR', 'EACCES'])

/**
 * Linux can only watch single folders, so each folder below the root gets a watch of its own. The watch starts before
 * the folder is read, so that no change in between is missed.
 */
export function watchEachFolder(root: string, options: SystemWatchOptions): FolderWatch {
  const { ignoredNames, exceptions, isNeedless, touch, onMissed, onError } = options
  const pending = new Set<{ parent: Folder; name: string; isNew: boolean }>()
  let working: Promise<void> | undefined
  let hasFailed = false

  const open = (path: string, isNew: boolean): Folder => {
    const watcher = watch(join(root, path))
    const folder: Folder = { path, watcher, folders: new Map(), isOpen: true }
    watcher.on('error', () => close(folder))
    watcher.on('change', (kind, name: string | null) => {
      // Events of the folder itself arrive under its own name, as if it were inside itself.
      const hasGone = name === basename(join(root, path)) && !existsSync(join(root, path))
      // No folder above the root reports that.
      if (hasGone && path === '') onMissed()
      if (name === null || hasGone) return
      touch(below(path, name), kind === 'rename' ? 'entry' : 'content')
      if (kind === 'rename') lookAt(folder, name, true)
    })
    for (const dirent of attempt(() => readdirSync(join(root, path), { withFileTypes: true })) ?? []) {
      if (isNew) touch(below(path, dirent.name), 'entry')
      if (dirent.isDirectory()) lookAt(folder, dirent.name, isNew)
    }
    return folder
  }

  const close = (folder: Folder) => {
    folder.isOpen = false
    folder.watcher.close()
    for (const inner of folder.folders.values()) close(inner)
  }

  /** Looks at the entry later, since the system's events must be read first: it drops them when too many wait. */
  const lookAt = (parent: Folder, name: string, isNew: boolean) => {
    const path = below(parent.path, name)
    if ((ignoredNames.has(name) && !exceptions.has(path)) || isNeedless?.(path)) return
    pending.add({ parent, name, isNew })
    working ??= workLater()
  }

  const workLater = async () => {
    await new TimeSlices().pause()
    await work()
  }

  const work = async () => {
    const slices = new TimeSlices()
    for (const entry of pending) {
      pending.delete(entry)
      update(entry.parent, entry.name, entry.isNew)
      if (slices.isOver) await slices.pause()
    }
    working = undefined
  }

  /** Watches what is now in the place of `name`, if it is a folder. */
  const update = (parent: Folder, name: string, isNew: boolean) => {
    const known = parent.folders.get(name)
    if (!parent.isOpen || (known && !isNew)) return
    if (known) close(known)
    parent.folders.delete(name)
    const path = below(parent.path, name)
    try {
      if (lstatSync(join(root, path)).isDirectory()) parent.folders.set(name, open(path, isNew))
    } catch (error) {
      if (hasFailed || HARMLESS.has((error as NodeJS.ErrnoException).code ?? '')) return
      hasFailed = true
      // Later, since the caller may not have got the watch yet, with which it would close it.
      queueMicrotask(() => onError(error as Error))
    }
  }

  let top: Folder | undefined
  const start = async () => {
    // What is found first gets its watches at once, since somebody may change it as soon as this function has returned.
    working = Promise.resolve()
    top = open('', false)
    await work()
  }
  const find = (path: string) =>
    path.split('/').reduce<Folder | undefined>((folder, name) => (name ? folder?.folders.get(name) : folder), top)
  const ready = start()
  return {
    ready,
    async include(folders) {
      await ready
      for (const path of folders) {
        const parent = find(path.slice(0, Math.max(path.lastIndexOf('/'), 0)))
        // Otherwise it is found as soon as the folder above it is watched.
        if (parent) lookAt(parent, basename(path), false)
      }
      await working
    },
    close: () => top && close(top),
  }
}

function below(path: string, name: string): string {
  return path ? `${path}/${name}` : name
}
