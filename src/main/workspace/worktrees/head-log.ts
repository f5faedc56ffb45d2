import type { GitRunner } from '../git/index.ts'

/** What was done to a working copy's `HEAD`, such as "checkout: moving from fix to main", and where it stood then. */
export interface HeadChange {
  commit: string
  event: string
}

/** The newest comes first. */
export async function readHeadLog(git: GitRunner, folder: string): Promise<HeadChange[]> {
  const log = ['-C', folder, 'reflog', 'show', '--format=%H %gs', 'HEAD', '--']
  const { stdout } = await git(log).catch(unlessUnborn)
  return stdout
    .split('\n')
    .filter(line => line !== '')
    .map(line => ({ commit: line.slice(0, line.indexOf(' ')), event: line.slice(line.indexOf(' ') + 1) }))
}

/** An agent may have begun a branch without history, of which there is nothing to tell. */
function unlessUnborn(error: unknown): { stdout: string } {
  if (/unknown revision|bad revision/.test(String(error))) return { stdout: '' }
  throw error
}
