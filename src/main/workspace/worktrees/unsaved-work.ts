import type { IExecutionContext } from '../../host/exec/index.ts'
import { createGitRunner, type GitRunner } from '../git/index.ts'
import { createFileLookup, type Tools } from './file-lookup.ts'
import { readHeadLog } from './head-log.ts'
import { OwnFiles } from './own-files.ts'
import { findMatches } from './preserved-files.ts'
import type { WorktreeHost } from './worktree-host.ts'
import { parseWorktreeList } from './worktree-lookup.ts'

/**
 * Files in a working copy's git folder during an unfinished operation. They hold commits, patches and stashed changes
 * that are nowhere else.
 */
const HALF_DONE = ['rebase-merge', 'rebase-apply', 'MERGE_HEAD', 'sequencer']

interface WhatCounts {
  /** Files that the program itself has put there. */
  own: OwnFiles
  /** Files that match one of these count as work even if git ignores them. */
  patterns: string[]
  /** Branches that are about to be deleted, so that a commit is not safe there. */
  doomedBranches?: string[]
}

/**
 * Names the work that would be lost if a working copy's folder were deleted. Returns undefined when all of it is
 * elsewhere too, and throws when that can't be found out.
 */
export async function findUnsavedWork(
  tools: Tools,
  folder: string,
  { own, patterns, doomedBranches = [] }: WhatCounts,
): Promise<string | undefined> {
  const { git, files, host } = tools
  const operations = HALF_DONE.flatMap(name => ['--git-path', name])
  const folders = ['--show-prefix', '--git-dir', '--git-common-dir', ...operations]
  const { stdout } = await git(['-C', folder, 'rev-parse', ...folders])
  const [prefix, gitDir, commonDir, ...halfDone] = stdout.split('\n')
  // The folder's `.git` is broken, so git answers for the working copy around it.
  if (prefix !== '') return undefined

  // Asked at once: new tasks of the project wait for this, and a distant host takes long to answer.
  const [areThere, commit, inSubmodule] = await Promise.all([
    Promise.all(HALF_DONE.map((_, index) => files.exists(files.paths.resolve(folder, halfDone[index] ?? '')))),
    gitDir === commonDir ? unpushedCommit(git, folder) : strandedCommit(git, folder, doomedBranches),
    findSubmoduleCommit(tools, files.paths.resolve(folder, gitDir ?? '')),
  ])
  const operation = HALF_DONE.find((_, index) => areThere[index])
  if (operation !== undefined) return `an operation that is not finished (${operation})`
  if (commit !== undefined) return `the commit ${commit}`
  if (inSubmodule !== undefined) return `the commit ${inSubmodule} of a submodule`

  for (const nested of await host.workingCopiesIn(folder)) {
    if (nested === folder) continue
    const work = await findUnsavedWork(tools, nested, { own, patterns, doomedBranches }).catch(unlessNoRepository)
    if (work !== undefined) return `${work} in ${nested}`
  }
  // Checked last, so that there is hardly any time left in which a file could still be changed.
  const changed = await own.findChangedFile(folder, await findMatches(tools, patterns, folder))
  return changed && `changes in ${changed}`
}

/**
 * The same for a whole machine, with all working copies of the folder's repository. None of them is in a project's
 * pool. Throws when there is no repository.
 */
export async function findWorkOnMachine(
  ctx: IExecutionContext,
  host: WorktreeHost,
  folder: string,
): Promise<string | undefined> {
  const git = createGitRunner(ctx)
  const files = createFileLookup(host, ctx.supportsLocalSpawn)
  const tools = { ctx, git, files, host, isHeldBack: () => false }
  const commit = await unpushedCommit(git, folder)
  if (commit !== undefined) return `the commit ${commit}`
  const { stdout } = await git(['-C', folder, 'worktree', 'list', '--porcelain'])
  for (const { path } of parseWorktreeList(stdout)) {
    // A bare repository has no files, and a worktree may have been deleted.
    if (!(await tools.files.exists(tools.files.paths.join(path, '.git')))) continue
    const work = await findUnsavedWork(tools, path, { own: new OwnFiles(tools, path), patterns: [] })
    if (work !== undefined) return `${work} in ${path}`
  }
  return undefined
}

/** A submodule's name is mostly its path. */
const SUBMODULES = ['modules/*/objects', 'modules/*/*/objects', 'modules/*/*/*/objects']

/**
 * A submodule's commits are in the git folder of the working copy around it. They stay there when the submodule's own
 * folder is gone, for example because another branch has no such submodule.
 */
async function findSubmoduleCommit({ git, files, host }: Tools, gitDir: string): Promise<string | undefined> {
  if (!(await files.exists(files.paths.join(gitDir, 'modules')))) return undefined
  for (const pattern of SUBMODULES) {
    for (const objects of await host.globAbsolute(pattern, { cwd: gitDir })) {
      const repository = files.paths.dirname(files.paths.join(gitDir, objects))
      // Git has to be told to use this folder as a repository, since it has no working copy.
      const ofSubmodule: GitRunner = (args, options) => git([`--git-dir=${repository}`, ...args], options)
      const commit = await unpushedCommit(ofSubmodule, repository)
      if (commit !== undefined) return commit
    }
  }
  return undefined
}

/** For a worktree, whose branches stay in the repository: finds a commit that is on none of them. */
async function strandedCommit(
  git: GitRunner,
  folder: string,
  doomedBranches: string[] = [],
): Promise<string | undefined> {
  const left = await findLeftCommits(git, folder)
  const branches = [...doomedBranches.map(name => `--exclude=${name}`), '--branches']
  return firstCommit(git, folder, ['HEAD', ...left, '--not', ...branches, '--remotes', '--tags'])
}

/**
 * Finds commits that were made without a branch before another one was checked out. Only the working copy's own log has
 * them.
 */
async function findLeftCommits(git: GitRunner, folder: string): Promise<string[]> {
  const log = await readHeadLog(git, folder)
  const made = new Set(log.filter(({ event }) => !/^(checkout|reset): /.test(event)).map(({ commit }) => commit))
  const left = log.map(({ event }) => /^checkout: moving from ([\da-f]{40,}) to /.exec(event)?.[1] ?? '')
  return [...new Set(left)].filter(commit => made.has(commit))
}

/**
 * For a repository that is deleted as a whole, such as a submodule: finds a commit that is on no remote. A tag on a
 * branch's commit does not count, since releases are tagged before they are pushed.
 */
async function unpushedCommit(git: GitRunner, folder: string): Promise<string | undefined> {
  // Written as a pattern, which also works if there is no stash.
  const ofBranches = ['--branches', '--glob=refs/stas[h]', '--not', '--remotes']
  return (await strandedCommit(git, folder)) ?? firstCommit(git, folder, ofBranches)
}

async function firstCommit(git: GitRunner, folder: string, range: string[]): Promise<string | undefined> {
  // `HEAD` may have no commit yet, while other branches have some.
  const { stdout } = await git(['-C', folder, 'rev-list', '--ignore-missing', '--max-count=1', ...range, '--'])
  return stdout.trimEnd() || undefined
}

/** Some published packages contain a `.git` file that points nowhere. */
function unlessNoRepository(error: unknown): undefined {
  if (!String(error).includes('not a git repository')) throw error
}
