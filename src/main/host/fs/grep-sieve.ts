import { spawn } from 'node:child_process'
import { text as readText } from 'node:stream/consumers'

import type { SearchOptions } from './types.ts'

/**
 * Exit codes of `xargs` from here on mean that a command did not run. Lower ones mostly mean that `grep` found nothing.
 */
const NOT_RUN = 124

/** Names are written in pieces of this size, since writing each alone would take longer than the search. */
const PIECE = 1 << 14

export interface GrepSieve {
  add(path: string): void
  /** Returns all files that may contain the text, or undefined when they are not known. */
  finish(): Promise<ReadonlySet<string> | undefined>
}

/**
 * Runs `grep` to find the files that may contain the text, while more files are added. Paths are relative to `root`.
 */
export function startGrepSieve(root: string, needle: string, { caseSensitive }: SearchOptions): GrepSieve {
  // `grep` folds the case of other letters by its own rules, so without regard to case it only looks for ASCII.
  const text = caseSensitive ? needle : needle.match(/[ -~]+/g)?.reduce((a, b) => (b.length > a.length ? b : a))
  if (!text) return { add: () => {}, finish: async () => undefined }

  // Line-buffered, so that the output of two processes does not mix. Without `-a`, which would hold a disk image in
  // memory as one line.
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
  // If `xargs` ends early, its exit code reports that.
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
