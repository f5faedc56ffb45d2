type GetToken = () => Promise<string | null>

let lookup: GetToken = async () => null

/** Called once by the GitHub integration. Until then git works without a token. */
export function setGitHubTokenLookup(getToken: GetToken): void {
  lookup = getToken
}

export function getGitHubToken(): Promise<string | null> {
  return lookup()
}

export async function hasGitHubToken(): Promise<boolean> {
  return (await getGitHubToken()) !== null
}
