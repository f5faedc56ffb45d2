import { setTimeout as wait } from 'node:timers/promises'

import { failureText } from './failure.ts'

/**
 * Another git is writing the repository's settings, or updating the same remote branch. Git itself waits only briefly.
 */
const COLLISION =
  /could not lock config file|cannot lock ref 'refs\/(remotes|tags|tolvan)\/.*(but expected|already exists|File exists)/
/**
 * Another git is staging files in the same folder, for which git itself does not wait at all. Or a file that git has just
 * listed is gone, such as the temporary one from which an agent has renamed a text. After other output, this is the error
 * of a hook, which may take long to run again.
 */
export const FOLDER_COLLISION =
  /^(fatal: Unable to create '.*index\.lock': File exists|(fatal: unable to stat '|error: open\(").*: No such file)/
/** Limited, since a killed git may have left its lock file behind. */
const MAX_ATTEMPTS = 10

/** Retries a command that fails because of what an agent, a terminal or another task does at the same moment. */
export async function despiteOtherGits<T>(command: () => Promise<T>, collision = COLLISION): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await command()
    } catch (error) {
      if (attempt === MAX_ATTEMPTS || !collision.test(failureText(error))) throw error
      await wait(50 * attempt * Math.random())
    }
  }
}
