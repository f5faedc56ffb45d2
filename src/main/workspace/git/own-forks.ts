import { parseGitHubRepository } from '#shared/github-repository.ts'

let findLogin: () => string | null = () => null

/** Called once by the GitHub integration. Until then nobody is known to be signed in. */
export function setGitHubLoginLookup(find: () => string | null): void {
  findLogin = find
}

/** Whether a repository belongs to the account with which the person is signed in to GitHub. */
export function isOwnFork(url: string): boolean {
  const owner = parseGitHubRepository(url)?.owner.toLowerCase()
  return owner !== undefined && owner === findLogin()?.toLowerCase()
}
