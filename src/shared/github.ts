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

export interface GitHubRepositoryInfo {
  id: number
  name: string
  nameWithOwner: string
  description: string | null
  /** Its web page. */
  url: string
  cloneUrl: string
  sshUrl: string
  defaultBranch: string
  isPrivate: boolean
  updatedAt: string | null
  language: string | null
  stargazersCount: number
  forksCount: number
}

export interface RepositoryOwner {
  login: string
  type: 'User' | 'Organization'
}

export interface NewRepository {
  name: string
  /** A login of `getOwners`. */
  owner: string
  description?: string
  isPrivate: boolean
}

export interface CreatedRepository {
  /** Its web page. */
  url: string
  nameWithOwner: string
  defaultBranch: string
}
