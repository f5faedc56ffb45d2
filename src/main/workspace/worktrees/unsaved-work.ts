import type { IExecutionContext } from '../../host/exec/index.ts'
import { createGitRunner, type GitRunner } from '../git/index.ts'
import { createFileLookup, type Tools } from './file-lookup.ts'
import { readHeadLog } from './head-log.ts'
import { OwnFiles } from './own-files.ts'
import { findMatches } from './preserved-files.ts'
import type { WorktreeHost } from './worktree-host.ts'
import { parseWorktreeList } from './worktree-lookup.ts'

/** In a working copy's git folder: commits, patches and stashed changes that only this operation knows of. */
const HALF_DONE = ['rebase-merge', 'rebase-apply', 'MERGE_HEAD', 'sequencer']

/**
 * Says what would be lost if a working copy's folder went; undefined when all it holds is elsewhere too.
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
  const commit = gitDir === commonDir ? await unpushedCommit(git, folder) : await strandedCommit(git, folder)
  if (commit !== undefined) return `the commit ${commit}`
  const inSubmodule = await findSubmoduleCommit(tools, files.paths.resolve(folder, gitDir ?? ''))
  if (inSubmodule !== undefined) return `the commit ${inSubmodule} of a submodule`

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
  const tools = { ctx, git, files: createFileLookup(host, ctx.supportsLocalSpawn), host }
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

/** A submodule's name is mostly its path. */
const SUBMODULES = ['modules/*/objects', 'modules/*/*/objects', 'modules/*/*/*/objects']

/**
 * A submodule keeps its commits in the git folder of the working copy around it, also when its own folder has gone, as
 * it does where another branch has no such submodule.
 */
async function findSubmoduleCommit({ git, files, host }: Tools, gitDir: string): Promise<string | undefined> {
  if (!(await files.exists(files.paths.join(gitDir, 'modules')))) return undefined
  for (const pattern of SUBMODULES) {
    for (const objects of await host.globAbsolute(pattern, { cwd: gitDir })) {
      const repository = files.paths.dirname(files.paths.join(gitDir, objects))
      // Git takes a folder without files of its own for a repository only when it is told.
      const ofSubmodule: GitRunner = (args, options) => git([`--git-dir=${repository}`, ...args], options)
      const commit = await unpushedCommit(ofSubmodule, repository)
      if (commit !== undefined) return commit
    }
  }
  return undefined
}

/** For a worktree, whose branches stay with the repository: a commit that is on none of them. */
async function strandedCommit(git: GitRunner, folder: string): Promise<string | undefined> {
  const left = await findLeftCommits(git, folder)
  return firstCommit(git, folder, ['HEAD', ...left, '--not', '--branches', '--remotes', '--tags'])
}

/** Those that were made on no branch before another one was checked out: only the working copy's own log has them. */
async function findLeftCommits(git: GitRunner, folder: string): Promise<string[]> {
  const log = await readHeadLog(git, folder)
  const made = new Set(log.filter(({ event }) => !/^(checkout|reset): /.test(event)).map(({ commit }) => commit))
  const left = log.map(({ event }) => /^checkout: moving from ([\da-f]{40,}) to /.exec(event)?.[1] ?? '')
  return [...new Set(left)].filter(commit => made.has(commit))
}

/**
 * For a repository that goes as a whole, such as a submodule: a commit that came from no remote. That one of a branch
 * has a tag says nothing, since releases are tagged before they are pushed.
 */
async function unpushedCommit(git: GitRunner, folder: string): Promise<string | undefined> {
  // A pattern, since the stash need not exist.
  const ofBranches = ['--branches', '--glob=refs/stas[h]', '--not', '--remotes']
  return (await strandedCommit(git, folder)) ?? firstCommit(git, folder, ofBranches)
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
