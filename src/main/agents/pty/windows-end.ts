import { execFile } from 'node:child_process'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'

import type { IPty } from '@lydell/node-pty'

/** Node-pty mostly starts a program within a second. */
const RETRY_MS = 20
const TASKKILL_LIMIT_MS = 5000

/** Ends a program on Windows with everything that it has started. */
export async function endTreeOnWindows(
  terminal: Pick<IPty, 'pid' | 'kill'>,
  hasEnded: () => boolean,
  taskkill = runTaskkill,
): Promise<void> {
  // The id is 0 until node-pty has started the program, which it does even if it is told to end it before.
  while (terminal.pid === 0 && !hasEnded()) await delay(RETRY_MS, undefined, { ref: false })
  if (hasEnded()) return
  // First the tree: once the program has ended, nobody can tell what it has left running, such as a server in a hidden
  // console of its own.
  await taskkill(['/pid', String(terminal.pid), '/t', '/f']).catch(() => {})
  // Then what else runs in its terminal.
  if (!hasEnded()) terminal.kill()
}

const runTaskkill = (args: string[]): Promise<unknown> =>
  promisify(execFile)('taskkill', args, { windowsHide: true, timeout: TASKKILL_LIMIT_MS })
