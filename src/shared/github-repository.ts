import { err, ok, type Result } from './result.ts'

export interface RepositoryRef {
  owner: string
  repo: string
  nameWithOwner: string
  /** Its web page, which names it everywhere. In small letters, since the code host takes all others for the same. */
  repositoryUrl: string
}

const FORMS = [
  /^git@github\.com:([^\s/]+)\/([^\s/?#]+?)(?:\.git)?$/i,
  // With the address of any page of the repository.
  /^https?:\/\/(?:www\.)?github\.com\/([^\s/]+)\/([^\s/?#]+?)(?:\.git)?(?:[/?#].*)?$/i,
  // A remote can also be a folder, such as "../app".
  /^([\w-]+)\/([^\s/?#]+?)(?:\.git)?$/i,
]

/** Reads a remote's address, a web address or "owner/repo". */
export function parseGitHubRepository(input: string): RepositoryRef | null {
  for (const form of FORMS) {
    const [, owner, repo] = form.exec(input.trim()) ?? []
    if (owner !== undefined && repo !== undefined) return toRepositoryRef(owner, repo)
  }
  return null
}

export function parseGitHubRepositoryResult(
  input: string,
): Result<RepositoryRef, { type: 'invalid-github-repository'; input: string }> {
  const repository = parseGitHubRepository(input)
  return repository ? ok(repository) : err({ type: 'invalid-github-repository', input })
}

export function toRepositoryRef(ownerName: string, repoName: string): RepositoryRef | null {
  const owner = ownerName.trim()
  const repo = stripGitSuffix(repoName.trim())
  if (owner === '' || repo === '') return null
  const nameWithOwner = `${owner}/${repo}`
  return { owner, repo, nameWithOwner, repositoryUrl: `https://github.com/${nameWithOwner.toLowerCase()}` }
}

/** Where git finds a repository by its name, such as "acme/app". */
export function githubCloneUrl(nameWithOwner: string): string {
  return `https://github.com/${nameWithOwner}.git`
}

export function stripGitSuffix(value: string): string {
  return value.replace(/\.git$/, '')
}
