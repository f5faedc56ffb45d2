/*
 * Lists, creates and deletes repositories through GitHub's REST interface, as the person whom the
 * client is signed in as. The service keeps no data of its own and asks for the client anew in its
 * methods. Creating and deleting go through `makeChange`, which gets the change itself and a
 * look-up that tells whether it took effect. Both look-ups rest on `#find`, which separates "does
 * not exist" from other failures.
 */
import type { CreatedRepository, GitHubRepositoryInfo, NewRepository, RepositoryOwner } from '#shared/github.ts'

import { makeChange } from '../../core/http/index.ts'
import type { GitHubClient } from './client.ts'

type RestRepository = Awaited<ReturnType<GitHubClient['rest']['repos']['listForAuthenticatedUser']>>['data'][number]

/** The repositories of the person on GitHub. */
export class GitHubRepositoryServiceImpl {
  /**
   * A function rather than a client, so that no client is held here from one call to the next.
   */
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
    // Has to come before the creation: the date of this answer is the earliest time at which a
    // repository counts as new.
    const { data: user, headers } = await rest.users.getAuthenticated()
    const details = { name, description, private: isPrivate }
    const data = await makeChange<Pick<RestRepository, 'html_url' | 'default_branch' | 'full_name'>>(
      'GitHub',
      async () => {
        // Compared exactly, so the owner "Ada" goes to the organisation route when the login is
        // "ada".
        const isOwn = owner === user.login
        if (isOwn) return (await rest.repos.createForAuthenticatedUser(details)).data
        return (await rest.repos.createInOrg({ ...details, org: owner })).data
      },
      async () => {
        // Both times are in whole seconds, so `>=` lets a repository count that was created in the
        // very second of the first answer. If either time is missing, `Date.parse` gives NaN, the
        // comparison is false, and nothing counts as created.
        const found = await this.#find(owner, name)
        // An older one belongs to somebody's other work, into which nothing may be pushed. Both times are GitHub's.
        const isNew = Date.parse(found?.created_at ?? '') >= Date.parse(headers.date ?? '')
        return isNew ? found : undefined
      },
    ).catch((error: unknown) => {
      // Only a taken name gets a message of its own. Other errors go on unchanged, so that
      // `githubMessage` can still read their status and response.
      throw isTaken(error) ? new Error(`Repository ${owner}/${name} already exists`, { cause: error }) : error
    })
    return { url: data.html_url, defaultBranch: data.default_branch || 'main', nameWithOwner: data.full_name }
  }

  async deleteRepository(owner: string, repo: string): Promise<void> {
    const { rest } = await this.#getClient()
    // The look-up returns undefined for "not done", so a repository that is gone must yield some
    // value, here an empty object.
    await makeChange(
      'GitHub',
      () => rest.repos.delete({ owner, repo }),
      async () => ((await this.checkRepositoryExists(owner, repo)) ? undefined : {}),
    )
  }

  async checkRepositoryExists(owner: string, repo: string): Promise<boolean> {
    return (await this.#find(owner, repo)) !== undefined
  }

  async #find(owner: string, repo: string) {
    const { rest } = await this.#getClient()
    try {
      return (await rest.repos.get({ owner, repo })).data
    } catch (error) {
      // Other errors are thrown, or a refused look-up would pass for a finished deletion. GitHub
      // also answers 404 for a private repository that the token may not see.
      if ((error as { status?: number }).status === 404) return undefined
      throw error
    }
  }
}

/**
 * An error without a response, such as a lost connection, has no faults and yields false.
 */
function isTaken(error: unknown): boolean {
  const { response } = error as { response?: { data?: { errors?: { field?: string; message?: string }[] } } }
  const faults = response?.data?.errors ?? []
  // The field alone is not enough, since a name can be refused for other reasons too.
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
