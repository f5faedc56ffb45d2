import { realpath } from 'node:fs/promises'
import { basename, relative, sep } from 'node:path'

import type { FolderWatch, SystemWatchOptions } from './watch.ts'

/**
 * For macOS and Windows: one watch of the system covers the whole tree. On Linux the same library misses files in
 * folders that appear with all their content.
 */
export function watchNatively(
  folder: string,
  { ignoredNames, exceptions, touch, onError }: SystemWatchOptions,
): FolderWatch {
  const start = async () => {
    // The library's patterns can't leave out single folders, so others of the same name are watched too.
    const names = new Set([...exceptions].map(path => basename(path)))
    const ignored = [...ignoredNames].filter(name => !names.has(name))
    const { subscribe } = await import('@parcel/watcher')
    // macOS names the changed files by their real paths.
    const root = await realpath(folder)
    return subscribe(
      root,
      (error, events) => {
        if (error) onError(error)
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
  return {
    ready: subscription,
    async include() {
      // The names that a running watch ignores can't be changed.
      const next = start()
      await next
      end(isClosed ? next : subscription)
      if (!isClosed) subscription = next
    },
    close: () => {
      isClosed = true
      end(subscription)
    },
  }
}
