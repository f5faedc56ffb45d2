import { parseGitHubRepository } from '#shared/github-repository.ts'

interface RemoteLink {
  label: string
  isGitHub: boolean
  /** Its web page, where it has one. */
  page?: string
}

/** What is shown of a remote's address, in which somebody's password may stand. */
export function describeRemote(address: string): RemoteLink {
  const gitHub = parseGitHubRepository(withoutLogin(address)) ?? parseGitHubRepository(address)
  if (gitHub) return { label: gitHub.nameWithOwner, isGitHub: true, page: gitHub.repositoryUrl }
  const shown = withoutLogin(address)
  const isWebPage = /^https?:\/\//i.test(shown)
  return { label: shown.replace(/^https?:\/\//i, ''), isGitHub: false, page: isWebPage ? shown : undefined }
}

/** A path may hold an "@" as well, but only behind a slash. */
export function withoutLogin(address: string): string {
  return address.trim().replace(/^([a-z][a-z\d+.-]*:\/\/)?[^/]*@/i, '$1')
}
