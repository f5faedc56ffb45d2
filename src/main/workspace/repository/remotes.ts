import { DEFAULT_REMOTE_NAME, type GitRemote } from '#shared/git.ts'

/** The remote that the person chose for the project, as far as the repository has it. */
export function selectPreferredRemote(configured: string | undefined, remotes: readonly GitRemote[]): GitRemote {
  const find = (name: string | undefined) => remotes.find(remote => remote.name === name)
  return find(configured?.trim()) ?? find(DEFAULT_REMOTE_NAME) ?? remotes[0] ?? { name: DEFAULT_REMOTE_NAME, url: '' }
}

/** Also "host:path", where the person's SSH settings may give the host another name; "C:" is a drive. */
export function isSshRemoteUrl(url: string): boolean {
  return /^(ssh:\/\/|[^/:@]+@[^/:]+:|[^/:@]{2,}:(?!:|\/\/))/i.test(url)
}

export function isGitHubSshRemoteUrl(url: string): boolean {
  return /^(git@github\.com:|ssh:\/\/git@github\.com(:\d*)?\/)/i.test(url)
}
