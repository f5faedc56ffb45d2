import { fsNoWatchesChannel, fsWatchEventChannel } from '#shared/events.ts'

import { events, onPageGone } from '../../core/events/index.ts'
import type { FileWatcher, IFileSystem } from '../fs/index.ts'

interface Watch {
  fs: IFileSystem
  watcher: FileWatcher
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
  { fs, git }: { fs: IFileSystem; git: { getTrackedFolders(): Promise<string[]> } },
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
      findExceptions: () => git.getTrackedFolders().catch(() => []),
      onNoWatches: () => events.emit(fsNoWatchesChannel, { projectId, workspaceId }),
    })
    watch = { fs, watcher, labels: watch?.labels ?? new Map() }
    watches.set(key, watch)
  }
  watch.labels.set(label, paths)
  await updateWatcher(watch)
  return true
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
