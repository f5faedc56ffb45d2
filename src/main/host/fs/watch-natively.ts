import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, relative, sep } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

import { log } from '../../core/log/index.ts'
import { createTurns } from '../../core/turns/index.ts'
import type { FolderWatch, SystemWatchOptions } from './folder-watch.ts'

const MAX_PAUSE_MS = 60_000

/**
 * For macOS and Windows: one watch of the system covers the whole tree. On Linux the same library misses files in
 * folders that appear with all their content.
 *
 * After very many changes at once, the library reports an error and nothing more. Then the folder is watched anew, after
 * a pause that grows with each error.
 */
export function watchNatively(
  folder: string,
  { ignoredNames, exceptions, touch, onMissed }: Omit<SystemWatchOptions, 'onError'>,
  pauseMs = 1000,
): FolderWatch {
  const start = async () => {
    // The library's patterns can't leave out single folders, so others of the same name are watched too.
    const names = new Set([...exceptions].map(path => basename(path)))
    const ignored = [...ignoredNames].filter(name => !names.has(name))
    const { subscribe } = await import('@parcel/watcher')
    // macOS names the changed files by their real paths.
    const root = await realpath(folder)
    let hasFailed = false
    return subscribe(
      root,
      (error, events) => {
        if (error && !hasFailed) {
          hasFailed = true
          void recover(error)
        }
        for (const event of events ?? []) {
          const path = relative(root, event.path).replaceAll(sep, '/')
          if (!path.startsWith('..')) touch(path, event.type === 'update' ? 'content' : 'entry')
        }
      },
      // Not as globs: they would hide files of these names too.
      { ignore: ignored.map(name => new RegExp(`(^|[/\\\\])${name.replaceAll('.', '\\.')}[/\\\\]`)) },
    )
  }
  // A watch that failed to start needs no end.
  const end = (watch: ReturnType<typeof start>) => void watch.then(({ unsubscribe }) => unsubscribe()).catch(() => {})
  let subscription = start()
  let isClosed = false

  const inTurn = createTurns()
  const renew = () =>
    // Each knows the exceptions that were there when it started, so the last one must stay.
    inTurn('', async () => {
      const next = start()
      await next
      end(isClosed ? next : subscription)
      if (!isClosed) subscription = next
    })
  const recover = async (error: unknown): Promise<void> => {
    if (isClosed) return
    log.warn('watchNatively: a folder has to be watched anew', { folder, error: String(error) })
    await sleep(pauseMs, undefined, { ref: false })
    pauseMs = Math.min(2 * pauseMs, MAX_PAUSE_MS)
    if (isClosed || !existsSync(folder)) return
    try {
      await renew()
      if (!isClosed) onMissed()
    } catch (failure) {
      void recover(failure)
    }
  }

  return {
    ready: subscription,
    // The names that a running watch ignores can't be changed.
    include: renew,
    close: () => {
      isClosed = true
      end(subscription)
    },
  }
}
