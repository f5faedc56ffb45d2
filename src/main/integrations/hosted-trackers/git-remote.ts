import { DEFAULT_REMOTE_NAME, type GitRemote } from '#shared/git.ts'

export interface ParsedGitRemote {
  /** In lower case, without a port. */
  host: string
  /** The repository's path there, such as "group/app". */
  slug: string
  /** Whether this is an HTTP address, whose path begins with the path of the instance if that has one. */
  isWeb: boolean
}

/** Parses the address of a git remote on another machine. Returns undefined for a local folder. */
export function parseGitRemoteUrl(address: string): ParsedGitRemote | undefined {
  // The short form of SSH: "git@host:group/app.git". "C:" is a drive, and "ext::" a program.
  const [, host, path] = /^(?:[^/:@]+@)?([^/:@]{2,}|\[[^\]]+\]):(?!:|\/\/)(.+)$/.exec(address) ?? []
  if (host && path) return toRemote(host, path, false)
  const url = URL.parse(address)
  if (!url?.hostname || !/^(?:https?|git|ssh|git\+ssh|ssh\+git):$/.test(url.protocol)) return undefined
  return toRemote(url.hostname, url.pathname, url.protocol.startsWith('http'))
}

function toRemote(host: string, path: string, isWeb: boolean): ParsedGitRemote {
  return { host: host.toLowerCase(), slug: path.replace(/^\/+|\/+$/g, '').replace(/\.git$/, ''), isWeb }
}

/** The remote that the person chose for the project, or "origin" if the chosen one has no usable address. */
export function resolvePreferredRemote(remotes: readonly GitRemote[], configured: string): ParsedGitRemote {
  const find = (name: string) => remotes.find(remote => remote.name === name)
  const chosen = parseGitRemoteUrl(find(configured)?.url ?? '')
  if (chosen) return chosen
  const origin = find(DEFAULT_REMOTE_NAME)
  if (!origin) throw new Error('The project has no git remote.')
  const parsed = parseGitRemoteUrl(origin.url)
  if (!parsed) throw new Error(`Unable to parse git remote URL from ${DEFAULT_REMOTE_NAME}.`)
  return parsed
}
