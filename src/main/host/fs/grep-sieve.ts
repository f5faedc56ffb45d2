import { spawn } from 'node:child_process'
import { text as readText } from 'node:stream/consumers'

import type { SearchOptions } from './types.ts'

/** From here on, the status of `xargs` tells that a command did not run; below it, mostly that one found nothing. */
const NOT_RUN = 124

/** Names are handed over in pieces of this size, as one at a time would cost more than the search. */
const PIECE = 1 << 14

export interface GrepSieve {
  add(path: string): void
  /** The files that may hold the text: no other does. Undefined where that can't be told. */
  finish(): Promise<ReadonlySet<string> | undefined>
}

/** Lets `grep` read files, several at a time, while more are still being found. Paths are relative to `root`. */
export function startGrepSieve(root: string, needle: string, { caseSensitive }: SearchOptions): GrepSieve {
  // `grep` folds the case of other letters by its own rules, so without regard to case it only looks for ASCII.
  const text = caseSensitive ? needle : needle.match(/[ -~]+/g)?.reduce((a, b) => (b.length > a.length ? b : a))
  if (!text) return { add: () => {}, finish: async () => undefined }

  // Line-buffered, or names from two of them could mix. Not `-a`: a disk image would be one line, held in memory.
  const grep = ['grep', '-l', '-F', ...(caseSensitive ? [] : ['-i']), '--null', '--line-buffered', '-e', text]
  const xargs = spawn('xargs', ['-0', '-P', '4', ...grep, '--'], {
    cwd: root,
    env: { ...process.env, LC_ALL: 'C' },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  const status = new Promise<number>(resolve => {
    xargs.on('error', () => resolve(NOT_RUN)).on('close', code => resolve(code ?? NOT_RUN))
  })
  const found = readText(xargs.stdout)
  // When it ends early, its status tells.
  xargs.stdin.on('error', () => {})

  let waiting = ''
  return {
    add(path) {
      waiting += `${path}\0`
      if (waiting.length < PIECE) return
      xargs.stdin.write(waiting)
      waiting = ''
    },
    async finish() {
      xargs.stdin.end(waiting)
      const names = await found
      return (await status) < NOT_RUN ? new Set(names.split('\0')) : undefined
    },
  }
}
