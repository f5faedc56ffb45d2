import { setTimeout as wait } from 'node:timers/promises'

import { failureText } from './failure.ts'

/** One writes the repository's settings, or was quicker to move a branch of a remote. Git does not wait for either. */
const COLLISION =
  /could not lock config file|cannot lock ref 'refs\/(remotes|tags|tolvan)\/.*(but expected|reference already exists)/
const MAX_ATTEMPTS = 50

/** Runs a command again while another git gets in its way: that of an agent, a terminal or another task. */
export async function despiteOtherGits<T>(command: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await command()
    } catch (error) {
      if (attempt === MAX_ATTEMPTS || !COLLISION.test(failureText(error))) throw error
      await wait(50 * Math.random())
    }
  }
}
