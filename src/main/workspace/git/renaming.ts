import type { RenameBranchError } from '#shared/git.ts'
import { err, ok, type Failure, type Result } from '#shared/result.ts'

import { branchExists, hasBranch } from './branches.ts'
import { explain, failureText } from './failure.ts'
import { PUSH_LIMIT_MS } from './fetch-push-pull.ts'
import { despiteOtherGits } from './other-gits.ts'
import { readSetting, type GitRunner } from './runner.ts'

const LOCAL = 'refs/heads/'

/** Renames a branch here. `renameOnRemote` does the same on its remote. */
export async function renameBranch(
  git: GitRunner,
  oldBranch: string,
  newBranch: string,
): Promise<Result<undefined, RenameBranchError>> {
  try {
    await git(['branch', '-m', '--', oldBranch, newBranch])
  } catch (error) {
    const said = failureText(error)
    if (said.includes('already exists')) return err(branchExists(newBranch))
    // Git could not update `HEAD`, for example on a full disk. Without this the branch's folder would be on a missing
    // branch.
    if (said.includes('HEAD is not updated')) await git(['branch', '-m', '--', newBranch, oldBranch])
    if (!/branch is renamed, but/i.test(said)) return err({ type: 'error', message: explain(error) })
    // Only the branch's settings still have the old name, since another git was writing them.
    const rename = ['config', '--rename-section', `branch.${oldBranch}`, `branch.${newBranch}`]
    await despiteOtherGits(() => git(rename)).catch(() => undefined)
  }
  return ok()
}

/**
 * Gives a branch that was renamed here its new name on the remote, if it is there. Must not run while the branch is
 * being pushed.
 */
export async function renameOnRemote(
  git: GitRunner,
  authGit: GitRunner,
  oldBranch: string,
  newBranch: string,
): Promise<Result<{ remotePushed: boolean }, Failure<'remote_push_failed'>>> {
  const { remote, ref } = await findUpstream(git, oldBranch, newBranch)
  if (remote === '' || remote === '.' || ref === LOCAL + newBranch) return ok({ remotePushed: false })
  try {
    const command = ['push', '-u', '--', remote, `${LOCAL}${newBranch}:${LOCAL}${newBranch}`]
    await authGit(command, { timeout: PUSH_LIMIT_MS })
  } catch (error) {
    const sentence = 'The branch was renamed here, but not on the remote.'
    return err({ type: 'remote_push_failed', message: explain(error, sentence) })
  }
  // The old remote branch is deleted last, and only if it is this branch's own and has no commits that the new one
  // lacks.
  if (ref === LOCAL + oldBranch) await deletePublished(git, authGit, remote, oldBranch, newBranch)
  return ok({ remotePushed: true })
}

/** The remote branch that a renamed branch follows. */
async function findUpstream(
  git: GitRunner,
  oldBranch: string,
  newBranch: string,
): Promise<{ remote: string; ref: string }> {
  const read = async (branch: string) => ({
    remote: await readSetting(git, `branch.${branch}.remote`),
    ref: await readSetting(git, `branch.${branch}.merge`),
  })
  const left = await read(oldBranch)
  if (left.remote === '' || (await hasBranch(git, oldBranch))) return read(newBranch)
  // The branch was renamed while it was pushed, and then git stored the upstream under the old name.
  await despiteOtherGits(() => git(['config', '--remove-section', `branch.${oldBranch}`])).catch(() => undefined)
  return left
}

async function deletePublished(
  git: GitRunner,
  authGit: GitRunner,
  remote: string,
  branch: string,
  successor: string,
): Promise<void> {
  try {
    const { stdout } = await git(['rev-parse', '--verify', `refs/remotes/${remote}/${branch}`])
    // Not with the successor here, which may have its next name by now.
    await git(['merge-base', '--is-ancestor', stdout.trim(), `refs/remotes/${remote}/${successor}`])
    const lease = `--force-with-lease=${LOCAL}${branch}:${stdout.trim()}`
    await authGit(['push', lease, '--', remote, `:${LOCAL}${branch}`], { timeout: PUSH_LIMIT_MS })
  } catch {
    // The old remote branch stays beside the new one.
  }
}
