import { spawn } from 'node:child_process'
import type { Writable } from 'node:stream'

/**
 * A shell script that reads lists of process groups. Its input ends when this process does, for whatever reason. Then
 * it gives the programs a moment to save their work, and kills the groups of the last list.
 */
const GUARD = 'while read -r line; do groups=$line; done; [ "$groups" ] || exit; sleep 3; kill -s KILL -- $groups'

/** The input of the guard process. `unref` lets this process end without waiting for it. */
type Guard = Writable & { unref(): unknown }

const groups = new Set<number>()
let guard: Guard | undefined

/**
 * Makes a process group end together with this process. Some programs ignore that their terminal has gone, and would
 * run on beside those of the next start. The returned function releases the group.
 */
export function endWithUs(group: number): () => void {
  groups.add(group)
  tellGuard()
  return () => {
    if (groups.delete(group)) tellGuard()
  }
}

function tellGuard(): void {
  guard ??= startGuard()
  guard.write(`${[...groups].map(group => -group).join(' ')}\n`)
}

function startGuard(): Guard {
  // In a session of its own, since whatever kills this process may kill its whole session.
  const child = spawn('/bin/sh', ['-c', GUARD], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
  const input = child.stdin as Guard
  for (const end of [child, input]) end.on('error', () => {}).unref()
  // The next change starts another one if the system allowed no more programs, or has killed this one.
  input.on('close', () => {
    if (guard === input) guard = undefined
  })
  return input
}
