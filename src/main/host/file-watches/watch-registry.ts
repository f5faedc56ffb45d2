import { fsNoWatchesChannel, fsWatchEventChannel } from '#shared/events.ts'

import { events, onPageGone } from '../../core/events/index.ts'
import type { FileWatcher, IFileSystem } from '../fs/index.ts'

interface WatchedWorkspace {
  fs: IFileSystem
  git: { getTrackedFolders(): Promise<string[]> }
}

interface Watch extends WatchedWorkspace {
  watcher: FileWatcher
  /** Resolves once the folders are watched that git tracks in spite of their names. */
  tracked?: Promise<unknown>
  /** The folders that each subscriber wants to watch, by its label. */
  labels: Map<string, string[]>
}

/** One watcher for each workspace of a project, shared by all subscribers. */
const watches = new Map<string, Watch>()

const watchKey = (projectId: string, workspaceId: string) => `${projectId}::${workspaceId}`

/** Resolves once every change in these folders is reported. Returns false when the file system can't be watched. */
export async function setWatchPaths(
  projectId: string,
  workspaceId: string,
  { fs, git }: WatchedWorkspace,
  paths: string[],
  label: string,
): Promise<boolean> {
  if (!fs.watch) return false
  const key = watchKey(projectId, workspaceId)
  let watch = watches.get(key)
  // A workspace that was closed and opened anew has another file system.
  if (watch?.fs !== fs) {
    watch?.watcher.close()
    const watcher = fs.watch(batch => events.emit(fsWatchEventChannel, { projectId, workspaceId, events: batch }), {
      onNoWatches: () => events.emit(fsNoWatchesChannel, { projectId, workspaceId }),
    })
    watch = { fs, git, watcher, labels: watch?.labels ?? new Map() }
    watches.set(key, watch)
    includeTracked(watch)
  }
  watch.labels.set(label, paths)
  await Promise.all([updateWatcher(watch), watch.tracked])
  return true
}

/** Call this when git may track files in other folders than before. */
export function watchTrackedFolders(projectId: string, workspaceId: string): void {
  const watch = watches.get(watchKey(projectId, workspaceId))
  if (watch) includeTracked(watch)
}

function includeTracked(watch: Watch): void {
  const { git, watcher } = watch
  if (!watcher.include) return
  watch.tracked = git.getTrackedFolders().then(
    folders => watcher.include?.(folders),
    () => {},
  )
}

export function stopWatching(projectId: string, workspaceId: string, label: string): void {
  const key = watchKey(projectId, workspaceId)
  const watch = watches.get(key)
  if (!watch) return
  watch.labels.delete(label)
  if (watch.labels.size > 0) {
    void updateWatcher(watch)
    return
  }
  endWatch(key)
}

/** Called when a workspace closes, even if it still has subscribers. */
export function endWatching(projectId: string, workspaceId: string): void {
  endWatch(watchKey(projectId, workspaceId))
}

// A reloaded page subscribes again.
onPageGone(() => {
  for (const key of watches.keys()) endWatch(key)
})

function endWatch(key: string): void {
  watches.get(key)?.watcher.close()
  watches.delete(key)
}

function updateWatcher({ watcher, labels }: Watch): Promise<unknown> {
  return watcher.update([...new Set([...labels.values()].flat())])
}
