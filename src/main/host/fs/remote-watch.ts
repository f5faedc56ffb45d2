import type { WatchEvent } from '#shared/events.ts'

import type { FileEntry, FileWatcher } from './types.ts'

type Snapshot = ReadonlyMap<string, FileEntry>

/** How many folders are listed at the same time. One after the other would take minutes on a distant host. */
const LISTINGS_AT_ONCE = 16

/**
 * Lists the folders again and again, and reports which entries have appeared or disappeared in each. Files whose content
 * has changed are only reported with `withContent`.
 */
export function pollFolders(
  list: (folder: string) => Promise<FileEntry[]>,
  callback: (events: WatchEvent[]) => void,
  intervalMs: number,
  { withContent = false } = {},
): FileWatcher {
  let snapshots = new Map<string, Snapshot | undefined>()
  let timer: NodeJS.Timeout | undefined
  let isClosed = false

  const check = async (folder: string) => {
    if (!snapshots.has(folder)) return
    // A folder that can't be listed now may come back.
    const entries = await list(folder).catch(() => undefined)
    if (!entries || !snapshots.has(folder)) return
    const before = snapshots.get(folder)
    const now: Snapshot = new Map(entries.map(entry => [entry.path, entry]))
    snapshots.set(folder, now)
    if (!before) return
    const events = [
      ...select('create', now, ({ path }) => !before.has(path)),
      ...select('delete', before, ({ path }) => !now.has(path)),
      ...select('modify', now, entry => withContent && hasNewContent(entry, before.get(entry.path))),
    ]
    if (events.length > 0) callback(events)
  }
  // One round after the other, however slow the host is.
  let rounds: Promise<unknown> = Promise.resolve()
  const checkAll = (folders: Iterable<string>) => {
    const queue = [...folders].values()
    const worker = async () => {
      for (const folder of queue) await check(folder)
    }
    rounds = rounds.then(() => Promise.all(Array.from({ length: LISTINGS_AT_ONCE }, worker)))
    return rounds
  }
  const wait = () => {
    timer = setTimeout(() => void checkAll(snapshots.keys()).then(() => isClosed || wait()), intervalMs)
  }
  wait()

  return {
    update(paths) {
      const known = snapshots
      snapshots = new Map(paths.map(path => [path, known.get(path)]))
      // New folders are listed at once, since changes before the first listing are never reported.
      return checkAll(paths.filter(path => !known.has(path)))
    },
    close() {
      isClosed = true
      snapshots = new Map()
      clearTimeout(timer)
    },
  }
}

function select(type: WatchEvent['type'], entries: Snapshot, isMeant: (entry: FileEntry) => boolean): WatchEvent[] {
  return [...entries.values()]
    .filter(isMeant)
    .map(({ path, type: kind }) => ({ type, entryType: kind === 'dir' ? 'directory' : 'file', path }))
}

function hasNewContent({ type, mtime, size }: FileEntry, before: FileEntry | undefined): boolean {
  return type === 'file' && before !== undefined && (mtime !== before.mtime || size !== before.size)
}
