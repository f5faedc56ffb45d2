import type { IExecutionContext } from '../../host/exec/index.ts'
import { asRevision } from './runner.ts'

/** Git keeps the list of all files in memory. A few KB can contain a list of billions, in folders that are all the same. */
const MOST_FILES = 1_000_000

/** Says why a stranger's commit can't be checked out, if it has many more files than what is checked out now. */
export async function findExcessFiles(ctx: IExecutionContext, commit: string): Promise<string | undefined> {
  if (!(await hasTooMany(ctx, commit)) || (await hasTooMany(ctx, 'HEAD'))) return undefined
  return 'A stranger has put more than a million files there, which could use up the memory of the computer.'
}

async function hasTooMany(ctx: IExecutionContext, commit: string): Promise<boolean> {
  let count = 0
  const list = ['ls-tree', '-r', '-z', '--full-tree', '--name-only', asRevision(commit)]
  await ctx.execStreaming('git', list, chunk => {
    for (let end = chunk.indexOf('\0'); end !== -1; end = chunk.indexOf('\0', end + 1)) count++
    return count <= MOST_FILES
  })
  return count > MOST_FILES
}
