import { parseGitHubRepository } from '#shared/github-repository.ts'

interface RemoteLink {
  label: string
  isGitHub: boolean
  /** The address of its web page, if it has one. */
  page?: string
}

/** Returns a label and a link for a remote's address, without any password in it. */
export function describeRemote(address: string): RemoteLink {
  const gitHub = parseGitHubRepository(address)
  if (gitHub) return { label: gitHub.nameWithOwner, isGitHub: true, page: gitHub.repositoryUrl }
  const shown = withoutLogin(address)
  const isWebPage = /^https?:\/\//i.test(shown)
  return { label: shown.replace(/^https?:\/\//i, ''), isGitHub: false, page: isWebPage ? shown : undefined }
}

/** Removes the login. A path may also contain "@", but only after a slash. */
export function withoutLogin(address: string): string {
  return address.trim().replace(/^([a-z][a-z\d+.-]*:\/\/)?[^/]*@/i, '$1')
}
