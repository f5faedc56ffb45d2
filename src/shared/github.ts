/** The fields are spelled as in GitHub's API. */
export interface GitHubUser {
  id: number
  login: string
  /** Empty when the person has set none. The same holds for `email`. */
  name: string
  email: string
  avatar_url: string
}

/** "cli" means that the token comes from the `gh` program. */
export type GitHubTokenSource = 'cli' | 'secure_storage'

export interface GitHubConnectionStatus {
  authenticated: boolean
  user: GitHubUser | null
  tokenSource: GitHubTokenSource | null
  /** GitHub does not accept the token any more, or it may not read repositories. */
  isRefused?: true
}

/** The code that a person enters on GitHub's page to sign this program in. */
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
  /** The address of its web page. */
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
  /** One of the logins that `getOwners` returns. */
  owner: string
  description?: string
  isPrivate: boolean
}

export interface CreatedRepository {
  /** The address of its web page. */
  url: string
  nameWithOwner: string
  defaultBranch: string
}
