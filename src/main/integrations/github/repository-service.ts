import type { CreatedRepository, GitHubRepositoryInfo, NewRepository, RepositoryOwner } from '#shared/github.ts'

import type { GitHubClient } from './client.ts'

type RestRepository = Awaited<ReturnType<GitHubClient['rest']['repos']['listForAuthenticatedUser']>>['data'][number]

/** The repositories of the person on GitHub. */
export class GitHubRepositoryServiceImpl {
  readonly #getClient: () => Promise<GitHubClient>

  constructor(getClient: () => Promise<GitHubClient>) {
    this.#getClient = getClient
  }

  /** The hundred repositories that changed last. */
  async listRepositories(): Promise<GitHubRepositoryInfo[]> {
    const { rest } = await this.#getClient()
    const { data } = await rest.repos.listForAuthenticatedUser({ per_page: 100, sort: 'updated', direction: 'desc' })
    return data.map(mapRepo)
  }

  /** The person's own account comes first, then the organisations. */
  async getOwners(): Promise<RepositoryOwner[]> {
    const { rest } = await this.#getClient()
    const [user, organisations] = await Promise.all([
      rest.users.getAuthenticated(),
      // A token may lack the right to read organisations, and still create repositories of the person's own.
      rest.orgs.listForAuthenticatedUser({ per_page: 100 }).catch(() => ({ data: [] })),
    ])
    return [
      { login: user.data.login, type: 'User' },
      ...organisations.data.map(({ login }) => ({ login, type: 'Organization' as const })),
    ]
  }

  /** Creates an empty repository. `initializeNewProject` adds the first commit. */
  async createRepository({ name, owner, description, isPrivate }: NewRepository): Promise<CreatedRepository> {
    const { rest } = await this.#getClient()
    const { login } = (await rest.users.getAuthenticated()).data
    const details = { name, description, private: isPrivate }
    const created =
      owner === login
        ? rest.repos.createForAuthenticatedUser(details)
        : rest.repos.createInOrg({ ...details, org: owner })
    const { data } = await created.catch((error: unknown) => {
      throw isTaken(error) ? new Error(`Repository ${owner}/${name} already exists`, { cause: error }) : error
    })
    return { url: data.html_url, defaultBranch: data.default_branch || 'main', nameWithOwner: data.full_name }
  }

  async deleteRepository(owner: string, repo: string): Promise<void> {
    const { rest } = await this.#getClient()
    await rest.repos.delete({ owner, repo })
  }

  async checkRepositoryExists(owner: string, repo: string): Promise<boolean> {
    const { rest } = await this.#getClient()
    try {
      await rest.repos.get({ owner, repo })
      return true
    } catch (error) {
      if ((error as { status?: number }).status === 404) return false
      throw error
    }
  }
}

function isTaken(error: unknown): boolean {
  const { response } = error as { response?: { data?: { errors?: { field?: string; message?: string }[] } } }
  const faults = response?.data?.errors ?? []
  return faults.some(({ field, message }) => field === 'name' && message?.includes('already exists'))
}

function mapRepo(repo: RestRepository): GitHubRepositoryInfo {
  return {
    id: Number(repo.id),
    name: repo.name,
    nameWithOwner: repo.full_name,
    description: repo.description,
    url: repo.html_url,
    cloneUrl: repo.clone_url,
    sshUrl: repo.ssh_url,
    defaultBranch: repo.default_branch,
    isPrivate: repo.private,
    updatedAt: repo.updated_at,
    language: repo.language,
    stargazersCount: repo.stargazers_count,
    forksCount: repo.forks_count,
  }
}
