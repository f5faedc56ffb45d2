import type { GitRemote } from '#shared/git.ts'

import { TTLCache } from '../../core/ttl-cache/index.ts'
import { whenRefused } from './failure.ts'
import type { GitRunner } from './runner.ts'

/** Plenty for one short answer. Branch lists wait for it, even if the remote can't be reached. */
const ANSWER_LIMIT_MS = 10_000

/** Enough for somebody who has to look for a password first. */
const PASSWORD_LIMIT_MS = 5 * 60_000

/** Returns an empty list when git refuses, since most callers treat both alike. */
export function readRemotes(git: GitRunner): Promise<GitRemote[]> {
  return listRemotes(git).catch(whenRefused([]))
}

/** When a project opens, several services ask for its remotes at once. Each start of a program blocks this process. */
const FRESH_MS = 2000

let answers = new WeakMap<GitRunner, TTLCache<GitRemote[]>>()

/** Call this when remotes may have changed, or the old ones could be returned for two more seconds. */
export function forgetRemotes(): void {
  answers = new WeakMap()
}

export function listRemotes(git: GitRunner): Promise<GitRemote[]> {
  const answer = answers.get(git) ?? new TTLCache(FRESH_MS)
  answers.set(git, answer)
  return answer.get(() => askRemotes(git))
}

async function askRemotes(git: GitRunner): Promise<GitRemote[]> {
  const { stdout } = await git(['remote', '-v'])
  const remotes = new Map<string, GitRemote>()
  for (const [, name = '', url = ''] of stdout.matchAll(/^(\S+)\t(.*) \(fetch\)/gm)) {
    if (!remotes.has(name)) remotes.set(name, { name, url })
  }
  return [...remotes.values()]
}

export async function addRemote(git: GitRunner, name: string, url: string): Promise<void> {
  await git(['remote', 'add', '--', name, url]).finally(forgetRemotes)
}

export async function setRemoteUrl(git: GitRunner, name: string, url: string): Promise<void> {
  await git(['remote', 'set-url', '--', name, url]).finally(forgetRemotes)
}

/** Throws if there is no repository at this address, or if the person may not read it. */
export async function checkAddress(authGit: GitRunner, url: string): Promise<void> {
  await authGit(['ls-remote', '--', url, 'HEAD'], { timeout: PASSWORD_LIMIT_MS })
}

/** The default branch of a remote, if it is known locally. Git stores it when it clones. */
export async function knownDefaultBranch(git: GitRunner, remote: string): Promise<string | undefined> {
  const prefix = `refs/remotes/${remote}/`
  const { stdout } = await git(['symbolic-ref', '--quiet', `${prefix}HEAD`]).catch(whenRefused({ stdout: '' }))
  return stdout.startsWith(prefix) ? stdout.slice(prefix.length).trim() : undefined
}

export async function askDefaultBranch(authGit: GitRunner, remote: string): Promise<string | undefined> {
  const { stdout } = await authGit(['ls-remote', '--symref', '--', remote, 'HEAD'], { timeout: ANSWER_LIMIT_MS })
  return parseDefaultBranch(stdout)
}

export interface RemoteAnswer {
  defaultBranch: string | undefined
  hasBranch: boolean
}

/** Asks a remote whether it still has a branch, and for its default branch. */
export async function askRemote(authGit: GitRunner, remote: string, branch: string): Promise<RemoteAnswer> {
  const ref = `refs/heads/${branch}`
  const question = ['ls-remote', '--symref', '--', remote, 'HEAD', ref]
  const { stdout } = await authGit(question, { timeout: PASSWORD_LIMIT_MS })
  return {
    defaultBranch: parseDefaultBranch(stdout),
    hasBranch: stdout.split('\n').some(line => line.endsWith(`\t${ref}`)),
  }
}

function parseDefaultBranch(answer: string): string | undefined {
  return /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(answer)?.[1]
}

/** The first usual name of a main branch that exists here. */
export async function guessDefaultBranch(git: GitRunner): Promise<string> {
  const candidates = ['main', 'master', 'develop', 'trunk']
  const refs = candidates.map(name => `refs/heads/${name}`)
  const { stdout } = await git(['for-each-ref', '--format=%(refname:lstrip=2)', ...refs]).catch(
    whenRefused({ stdout: '' }),
  )
  const found = stdout.split('\n')
  return candidates.find(name => found.includes(name)) ?? 'main'
}
