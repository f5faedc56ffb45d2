import type { IExecutionContext } from '../../host/exec/index.ts'
import { createGitRunner, type GitRunner } from '../git/index.ts'
import { createFileLookup, type Tools } from './file-lookup.ts'
import { OwnFiles } from './own-files.ts'
import { findMatches } from './preserved-files.ts'
import type { WorktreeHost } from './worktree-host.ts'
import { parseWorktreeList } from './worktree-lookup.ts'

/** In a working copy's git folder: commits, patches and stashed changes that only this operation knows of. */
const HALF_DONE = ['rebase-merge', 'rebase-apply', 'MERGE_HEAD', 'sequencer']

/**
 * Says what would be lost if a working copy's folder went; nothing when all it holds is elsewhere too.
 * Fails when that can't be found out. Files that match a pattern count as work even if git ignores them.
 */
export async function findUnsavedWork(
  tools: Tools,
  folder: string,
  { own, patterns }: { own: OwnFiles; patterns: string[] },
): Promise<string | undefined> {
  const { git, files, host } = tools
  const operations = HALF_DONE.flatMap(name => ['--git-path', name])
  const folders = ['--show-prefix', '--git-dir', '--git-common-dir', ...operations]
  const { stdout } = await git(['-C', folder, 'rev-parse', ...folders])
  const [prefix, gitDir, commonDir, ...halfDone] = stdout.split('\n')
  // Its `.git` is a ruin, and git answers for the working copy around it.
  if (prefix !== '') return undefined

  for (const [index, path] of halfDone.slice(0, HALF_DONE.length).entries()) {
    if (await files.exists(files.paths.resolve(folder, path)))
      return `an operation that is not finished (${HALF_DONE[index]})`
  }
  const goesWhole = gitDir === commonDir
  const commit = (await strandedCommit(git, folder)) ?? (goesWhole ? await unpushedCommit(git, folder) : undefined)
  if (commit !== undefined) return `the commit ${commit}`

  for (const nested of await host.workingCopiesIn(folder)) {
    if (nested === folder) continue
    const work = await findUnsavedWork(tools, nested, { own, patterns }).catch(unlessNoRepository)
    if (work !== undefined) return `${work} in ${nested}`
  }
  // Last, so that next to no time is left in which a file could still be changed.
  const changed = await own.findChangedFile(folder, await findMatches(tools, patterns, folder))
  return changed && `changes in ${changed}`
}

/**
 * The same for a machine that goes as a whole, with all working copies of the folder's repository. None is in a
 * project's pool. Fails without a repository.
 */
export async function findWorkOnMachine(
  ctx: IExecutionContext,
  host: WorktreeHost,
  folder: string,
): Promise<string | undefined> {
  const git = createGitRunner(ctx)
  const tools = { git, files: createFileLookup(host, ctx.supportsLocalSpawn), host }
  const commit = await unpushedCommit(git, folder)
  if (commit !== undefined) return `the commit ${commit}`
  const { stdout } = await git(['-C', folder, 'worktree', 'list', '--porcelain'])
  for (const { path } of parseWorktreeList(stdout)) {
    // A bare repository has no files of its own, and a worktree can have gone.
    if (!(await tools.files.exists(tools.files.paths.join(path, '.git')))) continue
    const work = await findUnsavedWork(tools, path, { own: new OwnFiles(tools, path), patterns: [] })
    if (work !== undefined) return `${work} in ${path}`
  }
  return undefined
}

/** What is checked out without a branch, and is a commit that nothing else holds. */
function strandedCommit(git: GitRunner, folder: string): Promise<string | undefined> {
  return firstCommit(git, folder, ['HEAD', '--not', '--branches', '--remotes', '--tags'])
}

/**
 * For a repository that goes as a whole, such as a submodule: a commit of its branches that came from no remote. That
 * it has a tag says nothing, since releases are tagged before they are pushed.
 */
function unpushedCommit(git: GitRunner, folder: string): Promise<string | undefined> {
  // A pattern, since the stash need not exist.
  return firstCommit(git, folder, ['--branches', '--glob=refs/stas[h]', '--not', '--remotes'])
}

async function firstCommit(git: GitRunner, folder: string, range: string[]): Promise<string | undefined> {
  // What is checked out may have no commit yet, and other branches may have some all the same.
  const { stdout } = await git(['-C', folder, 'rev-list', '--ignore-missing', '--max-count=1', ...range, '--'])
  return stdout.trimEnd() || undefined
}

/** Packages are published with a `.git` file that points nowhere. */
function unlessNoRepository(error: unknown): undefined {
  if (!String(error).includes('not a git repository')) throw error
}
