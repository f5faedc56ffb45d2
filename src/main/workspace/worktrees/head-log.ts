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

/** The old and the new name in an entry for a renamed branch. */
export function readRenaming(event: string): string[] {
  return /^Branch: renamed refs\/heads\/(\S+) to refs\/heads\/(\S+)$/.exec(event)?.slice(1) ?? []
}

/**
 * Adds the entry that git writes when a branch is renamed. For a folder that was made again under its old name: its log
 * was lost with the first one.
 */
export async function noteRenaming(
  git: GitRunner,
  folder: string,
  { from, to, options }: { from: string; to: string; options: string[] },
): Promise<void> {
  const event = `Branch: renamed refs/heads/${from} to refs/heads/${to}`
  await git([...options, '-C', folder, 'update-ref', '-m', event, 'HEAD', 'HEAD'])
}

/** An agent may have started a branch without any commit, which has no log. */
function unlessUnborn(error: unknown): { stdout: string } {
  if (/unknown revision|bad revision/.test(String(error))) return { stdout: '' }
  throw error
}
