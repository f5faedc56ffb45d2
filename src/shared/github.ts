/** As GitHub's service gives it, hence the spelling. */
export interface GitHubUser {
  id: number
  login: string
  /** Empty when the person gave none; so is `email`. */
  name: string
  email: string
  avatar_url: string
}

/** "cli" for the token of the `gh` program. */
export type GitHubTokenSource = 'cli' | 'secure_storage'

export interface GitHubConnectionStatus {
  authenticated: boolean
  user: GitHubUser | null
  tokenSource: GitHubTokenSource | null
}

/** What a person types on GitHub's page to let this program in. */
export interface GitHubDeviceCode {
  userCode: string
  verificationUri: string
  /** Both in seconds. */
  expiresIn: number
  interval: number
}
