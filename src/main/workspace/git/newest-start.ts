import { TimeoutSignal, withTimeout } from '../lifecycle/index.ts'
import { explain, networkFailure, whenRefused } from './failure.ts'
import { fetchFrom } from './fetch-push-pull.ts'
import { askRemote, knownDefaultBranch, type RemoteAnswer } from './remotes.ts'
import type { GitRunner } from './runner.ts'

/** Short, because an agent waits for the branch. */
const PATIENCE_MS = 10_000

/** What the person should know about the start of a new branch. */
export interface StartNotice {
  title: string
  message: string
}

/**
 * Finds the newest commit of a remote's branch. The remote is asked before anything is fetched, because a fetch without
 * an answer looks like one of many commits. Without an answer, what was fetched before is used.
 */
export async function findNewestStart(
  git: GitRunner,
  authGit: GitRunner,
  remote: string,
  branch: string,
): Promise<{ start: string; notice?: StartNotice }> {
  const ref = `refs/remotes/${remote}/${branch}`
  const question = askRemote(authGit, remote, branch)
  // The question goes on after that time, since somebody may be typing a password for it.
  const inTime = withTimeout(question, PATIENCE_MS)
  inTime.catch(() => undefined)
  const known = await readCommit(git, ref)
  let answer: RemoteAnswer
  try {
    answer = await (known === undefined ? question : inTime)
  } catch (error) {
    if (known === undefined) return { start: ref }
    const title = `Could not ask "${remote}" for new commits`
    return { start: known, notice: { title, message: `${reasonOf(error)}\n${startsFromKnown(branch)}` } }
  }
  await fetchFrom(authGit, remote).catch(() => undefined)
  if (answer.hasBranch || known === undefined) return { start: ref }
  // The fetch may have deleted the reference, or moved it if it is not that of a branch there.
  const fetched = await readCommit(git, ref)
  if (fetched !== undefined && (await comesFromElsewhere(git, remote, branch))) return { start: fetched }
  const { defaultBranch } = answer
  if (defaultBranch !== undefined) await replaceDefaultBranch(git, remote, { from: branch, to: defaultBranch })
  const others = defaultBranch === undefined ? '' : ` The default branch there is "${defaultBranch}".`
  const title = `This branch no longer exists on ${remote}`
  return { start: known, notice: { title, message: startsFromKnown(branch) + others } }
}

const startsFromKnown = (branch: string) => `The task starts from the last commit of "${branch}" that was fetched.`

function reasonOf(error: unknown): string {
  if (error instanceof TimeoutSignal) return 'The remote has not answered so far.'
  return networkFailure(error)?.message ?? explain(error)
}

async function readCommit(git: GitRunner, ref: string): Promise<string | undefined> {
  const { stdout } = await git(['for-each-ref', '--format=%(refname) %(objectname)', '--', ref])
  // Git also lists references below one of this name.
  const line = stdout.split('\n').find(each => each.startsWith(`${ref} `))
  return line?.slice(ref.length + 1)
}

/**
 * Whether the person's settings fetch something else of the remote under the name of this branch, such as pull requests
 * as "origin/pr/7".
 */
async function comesFromElsewhere(git: GitRunner, remote: string, branch: string): Promise<boolean> {
  const ref = `refs/remotes/${remote}/${branch}`
  const { stdout } = await git(['config', '--get-all', `remote.${remote}.fetch`]).catch(whenRefused({ stdout: '' }))
  return stdout.split('\n').some(line => {
    const [from = '', to = ''] = line.replace(/^\+/, '').split(':')
    const [start = '', end] = to.split('*')
    const isMeant = end === undefined ? ref === to : ref.startsWith(start) && ref.endsWith(end)
    return isMeant && !from.startsWith('refs/heads/')
  })
}

/** Git keeps the default branch that the remote had when it was cloned. New tasks start there. */
async function replaceDefaultBranch(
  git: GitRunner,
  remote: string,
  change: { from: string; to: string },
): Promise<void> {
  const known = await knownDefaultBranch(git, remote)
  if (known !== undefined && known !== change.from) return
  // Fails if the new one could not be fetched.
  await git(['remote', 'set-head', '--', remote, change.to]).catch(whenRefused(undefined))
}
