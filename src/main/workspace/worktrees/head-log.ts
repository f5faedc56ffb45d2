import type { GitRunner } from '../git/index.ts'

/**
 * An entry in the log of a working copy's `HEAD`: an event such as "checkout: moving from fix to main", and the commit
 * after it.
 */
export interface HeadChange {
  commit: string
  event: string
}

/** Returns the newest entry first. */
export async function readHeadLog(git: GitRunner, folder: string): Promise<HeadChange[]> {
  const log = ['-C', folder, 'reflog', 'show', '--format=%H %gs', 'HEAD', '--']
  const { stdout } = await git(log).catch(unlessUnborn)
  return stdout
    .split('\n')
    .filter(line => line !== '')
    .map(line => ({ commit: line.slice(0, line.indexOf(' ')), event: line.slice(line.indexOf(' ') + 1) }))
}

/** An agent may have started a branch without any commit, which has no log. */
function unlessUnborn(error: unknown): { stdout: string } {
  if (/unknown revision|bad revision/.test(String(error))) return { stdout: '' }
  throw error
}
