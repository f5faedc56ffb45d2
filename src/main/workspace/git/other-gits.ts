import { setTimeout as wait } from 'node:timers/promises'

import { failureText } from './failure.ts'

/** One writes the repository's settings, or moves the same branch of a remote. Git waits a moment at most. */
const COLLISION =
  /could not lock config file|cannot lock ref 'refs\/(remotes|tags|tolvan)\/.*(but expected|already exists|File exists)/
/** Few enough not to trouble a remote for ever where a killed git has left its lock behind. */
const MAX_ATTEMPTS = 10

/** Runs a command again while another git gets in its way: that of an agent, a terminal or another task. */
export async function despiteOtherGits<T>(command: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await command()
    } catch (error) {
      if (attempt === MAX_ATTEMPTS || !COLLISION.test(failureText(error))) throw error
      await wait(50 * attempt * Math.random())
    }
  }
}
