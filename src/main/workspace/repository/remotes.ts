/** Also matches "host:path", since the person's SSH settings may define any host name. "C:" is a drive. */
export function isSshRemoteUrl(url: string): boolean {
  return /^(ssh:\/\/|[^/:@]+@[^/:]+:|[^/:@]{2,}:(?!:|\/\/))/i.test(url)
}

export function isGitHubSshRemoteUrl(url: string): boolean {
  return /^(git@github\.com:|ssh:\/\/git@github\.com(:\d*)?\/)/i.test(url)
}
