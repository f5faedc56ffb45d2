import { posix } from 'node:path'

import { compareVersions } from '#shared/versions.ts'

import { resolveCommandPath } from '../../host/exec/index.ts'
import { readVersion } from './read-version.ts'
import type { StartPlace } from './types.ts'

/** Since this version, git can be told to take no folder of a clone for a repository of its own. */
const SAFE_VERSION = '2.38.0'

/**
 * Finds a folder of the branch that the agent's git takes for a repository, if it is older than that. The settings there
 * can name programs for git to run. They can also be in another folder, which the file "commondir" names.
 */
export async function findHiddenRepository({
  ctx,
  folders,
}: Pick<StartPlace, 'ctx' | 'folders'>): Promise<string | undefined> {
  const program = await resolveCommandPath('git', ctx)
  if (program === undefined || compareVersions(await readVersion({ program, ctx }), SAFE_VERSION) >= 0) return undefined
  const list = async (name: string) => {
    const question = ['-C', folders[0]!, 'ls-files', '-z', '--', `:(icase,glob)**/${name}`]
    const { stdout } = await ctx.exec('git', question, { gitRuns: 'nothing' })
    return stdout.split('\0').filter(Boolean).map(posix.dirname)
  }
  const [heads, ...others] = await Promise.all(['HEAD', 'config', 'commondir'].map(list))
  const withSettings = new Set(others.flat().map(folder => folder.toLowerCase()))
  // At the top, git finds the real repository first.
  return heads?.find(folder => folder !== '.' && withSettings.has(folder.toLowerCase()))
}
