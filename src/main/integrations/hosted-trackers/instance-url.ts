import type { ParsedGitRemote } from './git-remote.ts'

/** The address of a server, maybe with a path. Returns undefined when the text is no such address. */
export function normalizeHostedInstanceUrl(text: string): string | undefined {
  const url = URL.parse(text.trim())
  if (!url || !/^https?:$/.test(url.protocol) || url.search || url.hash) return undefined
  return url.origin + url.pathname.replace(/\/+$/, '')
}

/** Where the remote's repository is on the instance, such as "group/app". Fails when it is on another server. */
export function locateOnInstance(remote: ParsedGitRemote, instanceUrl: string, trackerName: string): string {
  const { hostname, pathname } = new URL(instanceUrl)
  if (remote.host !== hostname) {
    throw new Error(`Git remote host "${remote.host}" does not match configured ${trackerName} instance "${hostname}".`)
  }
  const path = `${pathname.slice(1)}/`
  return remote.isWeb && remote.slug.startsWith(path) ? remote.slug.slice(path.length) : remote.slug
}
