/** Also "host:path", where the person's SSH settings may give the host another name; "C:" is a drive. */
export function isSshRemoteUrl(url: string): boolean {
  return /^(ssh:\/\/|[^/:@]+@[^/:]+:|[^/:@]{2,}:(?!:|\/\/))/i.test(url)
}

export function isGitHubSshRemoteUrl(url: string): boolean {
  return /^(git@github\.com:|ssh:\/\/git@github\.com(:\d*)?\/)/i.test(url)
}
