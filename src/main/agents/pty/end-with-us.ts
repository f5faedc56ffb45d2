import { spawn } from 'node:child_process'
import type { Writable } from 'node:stream'

/**
 * Waits until this process has ended, however that came, and then ends what is left of the groups that it was told of
 * last. A program may need a moment to save its work after its terminal has gone.
 */
const GUARD = 'while read -r line; do groups=$line; done; [ "$groups" ] || exit; sleep 3; kill -s KILL -- $groups'

/** The guard's input, which keeps nobody waiting for it. */
type Guard = Writable & { unref(): unknown }

const groups = new Set<number>()
let guard: Guard | undefined

/**
 * Lets a group of processes end with this one. Some programs take no notice when their terminal goes, and after the next
 * start a second one would work beside them. The answer lets the group go.
 */
export function endWithUs(group: number): () => void {
  guard ??= startGuard()
  groups.add(group)
  tellGuard()
  return () => {
    if (groups.delete(group)) tellGuard()
  }
}

function tellGuard(): void {
  guard?.write(`${[...groups].map(group => -group).join(' ')}\n`)
}

function startGuard(): Guard {
  // In a session of its own, since what ends this process may end all that is in its session.
  const child = spawn('/bin/sh', ['-c', GUARD], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
  const input = child.stdin as Guard
  for (const end of [child, input]) end.on('error', () => {}).unref()
  return input
}
