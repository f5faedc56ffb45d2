import { lstatSync, readdirSync, statSync, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'

import { TimeSlices } from './time-slices.ts'
import type { FileEntry, ListOptions, ListResult } from './types.ts'

/** Names that neither listings nor searches show: what tools produce, and other people's code. */
export const SEARCH_IGNORES: ReadonlySet<string> = new Set([
  'node_modules',
  '.git',
  '.svn',
  '.hg',
  'dist',
  'build',
  '.next',
  '.nuxt',
  'coverage',
  '.cache',
  '.parcel-cache',
])

const DEFAULT_MAX_ENTRIES = 10_000
const DEFAULT_TIME_BUDGET_MS = 30_000

export function toFileEntry(path: string, stats: Stats, type: FileEntry['type']): FileEntry {
  return { path, type, size: stats.size, mtime: stats.mtimeMs, ctime: stats.ctimeMs, mode: stats.mode }
}

/** Lists a folder of this machine. The entries' paths begin with `startPrefix`. */
export async function listFolder(start: string, startPrefix: string, options: ListOptions): Promise<ListResult> {
  const startedAt = performance.now()
  const maxEntries = options.maxEntries || DEFAULT_MAX_ENTRIES
  const timeBudgetMs = options.timeBudgetMs || DEFAULT_TIME_BUDGET_MS
  const isWanted = nameFilter(options)
  const slices = new TimeSlices()
  const entries: FileEntry[] = []
  let truncateReason: ListResult['truncateReason']

  const isOutOfTime = () => {
    if (performance.now() - startedAt <= timeBudgetMs) return false
    truncateReason = 'timeBudget'
    return true
  }

  // Reads only the names: the status has the types anyway, and 100,000 more objects would take a tenth of the time.
  const visit = async (folder: string, prefix: string, names: string[]): Promise<void> => {
    for (const name of names) {
      if (truncateReason === 'maxEntries') return
      // Asking for the time at every entry would cost more than it saves.
      if (entries.length % 100 === 0 && isOutOfTime()) return
      if (!isWanted(name)) continue
      const path = `${folder}/${name}`
      const entry = tryEntry(prefix + name, path)
      if (!entry) continue
      entries.push(entry)
      if (entries.length === maxEntries) {
        truncateReason = 'maxEntries'
        return
      }
      if (slices.isOver) await slices.pause()
      if (options.recursive && entry.type === 'dir' && !isOutOfTime())
        await visit(path, `${entry.path}/`, attempt(() => readdirSync(path)) ?? [])
    }
  }

  // The first folder is read asynchronously, so that a network drive that hangs does not block the whole process.
  await visit(start, startPrefix, await readdir(start).catch(() => []))
  return {
    entries,
    total: entries.length,
    truncated: truncateReason !== undefined,
    truncateReason,
    durationMs: performance.now() - startedAt,
  }
}

function nameFilter({ filter, includeHidden, includeIgnored }: ListOptions): (name: string) => boolean {
  const isShown = (name: string) =>
    (includeIgnored || !SEARCH_IGNORES.has(name)) && (includeHidden || !name.startsWith('.'))
  if (!filter) return isShown
  const pattern = attempt(() => new RegExp(filter))
  return name => isShown(name) && (pattern?.test(name) ?? false)
}

/** As `attempt`, but without a function for each of 100,000 files. */
function tryEntry(path: string, file: string): FileEntry | undefined {
  try {
    const stats = lstatSync(file)
    return stats.isSymbolicLink()
      ? toFileEntry(path, statSync(file), 'file')
      : toFileEntry(path, stats, stats.isDirectory() ? 'dir' : 'file')
  } catch {
    return undefined
  }
}

/** Returns undefined when `read` throws, so that listings and searches can skip what can't be read. */
export function attempt<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
