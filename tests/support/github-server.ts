import { randomUUID } from 'node:crypto'

import type { GitHubUser } from '#shared/github.ts'

import { Disturbances } from './disturbances.ts'
import { FINE_GRAINED, type GraphqlAnswer, type Limit, refuse, refuseMore, withhold } from './github-refusals.ts'
import { GitHubRemotes } from './github-remotes.ts'
import { startHttpService, type ServiceAnswer, type ServiceReply, type ServiceRequest } from './http-service.ts'
import type { TestRepository } from './repositories.ts'

export interface GitHubRequest extends ServiceRequest {
  /** The parts of the path that match the names beginning with ":". */
  params: Record<string, string>
  query: URLSearchParams
  /** The owner of the request's token. */
  user: GitHubUser
}
type Handler = (request: GitHubRequest) => ServiceAnswer

/** Gets the variables of the query. */
type Resolver = (variables: any, request: GitHubRequest) => GraphqlAnswer | Promise<GraphqlAnswer>

export interface Repository {
  id: number
  name: string
  full_name: string
  description: string | null
  html_url: string
  clone_url: string
  ssh_url: string
  default_branch: string
  private: boolean
  created_at: string
  updated_at: string
  language: string | null
  stargazers_count: number
  forks_count: number
}

export type GitHubServer = Awaited<ReturnType<typeof startGitHubServer>>

/**
 * Replaces GitHub: REST, GraphQL and the device sign-in. Programs find it through the variables in `env`. Tests add
 * further requests by `rest` and `graphql`. With a folder, each repository is also a git repository there, which git
 * finds at its address on github.com.
 */
export async function startGitHubServer({ folder }: { folder?: string } = {}) {
  const remotes = folder ? new GitHubRemotes(folder) : undefined
  const users = new Map<string, GitHubUser>()
  const organisations: string[] = []
  const repositories = new Map<string, Repository>()
  const gitRepositories = new Map<string, TestRepository>()
  const routes: { method: string; path: RegExp; handler: Handler }[] = []
  const resolvers = new Map<string, Resolver>()
  const disturbances = new Disturbances()
  const signIns = new Map<string, TokenAnswer>()
  /** The ids of repositories by the names that they had before. */
  const earlierNames = new Map<string, number>()
  /** Addresses of organisations and people that the tokens may not see. */
  const hidden: string[] = []
  let limit: Limit | undefined

  const respond = (request: ServiceRequest): ServiceAnswer => {
    const { pathname: path, searchParams: query } = new URL(request.path, 'http://github')
    return disturbances.answer(`${request.method} ${path}`, () => respondAsUsual(request, path, query))
  }

  const respondAsUsual = (request: ServiceRequest, path: string, query: URLSearchParams): ServiceAnswer => {
    if (path.startsWith('/login/')) return signIn(path, request.body as Record<string, string>)

    const user = users.get(request.headers.authorization?.split(' ')[1] ?? '')
    if (!user) return refuse(401, 'Bad credentials')
    // The hourly limit of queries does not count for other requests.
    const isLimited = limit && Date.now() < limit.until && (limit.kind === 'burst' || path === '/graphql')
    if (limit && isLimited) return refuseMore(limit)
    const moved = findMoved(path)
    if (moved) {
      const Location = service.url + moved + new URL(request.path, 'http://github').search
      return { status: request.method === 'GET' ? 301 : 307, headers: { Location }, body: { message: 'Moved' } }
    }
    const pathname = path.replace(/^\/repositories\/(\d+)/, (_, id) => `/repos/${findById(Number(id))?.full_name}`)
    for (const { method, path: pattern, handler } of routes) {
      const match = pattern.exec(pathname)
      if (match && method === request.method) return handler({ ...request, query, user, params: { ...match.groups } })
    }
    return refuse(404, 'Not Found')
  }

  const findById = (id: number) => [...repositories.values()].find(repository => repository.id === id)
  /** Requests for a repository that was renamed are redirected to an address with its id. */
  const findMoved = (path: string) => {
    const [, name = '', rest = ''] = /^\/repos\/([^/]+\/[^/]+)(.*)$/.exec(path) ?? []
    const id = earlierNames.get(name.toLowerCase())
    return id === undefined ? undefined : `/repositories/${id}${rest}`
  }

  /** `POST /login/device/code` returns a code. The other address returns a token once the person has accepted. */
  const signIn = (path: string, fields: Record<string, string>): ServiceReply => {
    if (path !== '/login/device/code') return { body: signIns.get(fields.device_code!) ?? { error: 'expired_token' } }
    const code = `device-${signIns.size}`
    signIns.set(code, { error: 'authorization_pending' })
    const page = `${service.url}/login/device`
    return {
      body: { device_code: code, user_code: `CODE-${code}`, verification_uri: page, expires_in: 900, interval: 0.01 },
    }
  }

  const service = await startHttpService(respond)
  const server = {
    ...service,
    env: {
      TOLVAN_GITHUB_API_URL: service.url,
      TOLVAN_GITHUB_SIGN_IN_URL: service.url,
      TOLVAN_GITHUB_CLIENT_ID: 'client-of-the-tests',
      ...remotes?.env,
    },
    organisations,
    repositories,
    /** The git repositories by name. */
    gitRepositories: gitRepositories as ReadonlyMap<string, TestRepository>,

    /** Adds a person and returns their token. A fine-grained one can't read check runs. */
    addUser(login: string, details: Partial<GitHubUser> = {}, kind: 'usual' | 'fine-grained' = 'usual'): string {
      const token = `${kind === 'usual' ? 'gho_' : FINE_GRAINED}${randomUUID()}`
      const avatar_url = `${service.url}/${login}.png`
      users.set(token, { id: users.size + 1, login, name: '', email: '', avatar_url, ...details })
      return token
    },
    revoke: (token: string) => void users.delete(token),

    /** Hides what belongs to an organisation, as its single sign-on does. Queries return null in its place. */
    hide: (owner: string) => void hidden.push(`https://github.com/${owner}/`),

    /** Refuses requests for some seconds: all after a "burst", and only queries over the "hourly" limit. */
    limit(kind: Limit['kind'], seconds: number) {
      limit = { kind, until: Date.now() + seconds * 1000 }
    },

    /** Answers a sign-in, as the person does on the page for the code. */
    answerSignIn(userCode: string, answer: TokenAnswer) {
      signIns.set(userCode.slice('CODE-'.length), answer)
    },

    /** Answers a route such as "GET /repos/:owner/:repo". The latest matching route is used. */
    rest(route: string, handler: Handler) {
      const [method = '', path = ''] = route.split(' ')
      routes.unshift({ method, path: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`), handler })
    },

    /** Answers the query or mutation of that name: `query Name(…)`. */
    graphql: (name: string, resolver: Resolver) => void resolvers.set(name, resolver),

    /** Replaces the answers to the next requests of a route such as "POST /graphql", in this order. */
    disturb: disturbances.add.bind(disturbances),

    addRepository(owner: string, name: string, details: Partial<Repository> = {}): Repository {
      const full_name = `${owner}/${name}`
      const repository = {
        id: repositories.size + 1,
        name,
        full_name,
        description: null,
        html_url: `https://github.com/${full_name}`,
        clone_url: `https://github.com/${full_name}.git`,
        ssh_url: `git@github.com:${full_name}.git`,
        default_branch: 'main',
        private: false,
        created_at: '2026-01-02T03:04:05Z',
        updated_at: '2026-01-02T03:04:05Z',
        language: null,
        stargazers_count: 0,
        forks_count: 0,
        ...details,
      }
      repositories.set(full_name.toLowerCase(), repository)
      if (remotes) gitRepositories.set(full_name, remotes.add(owner, name, repository.default_branch))
      return repository
    },

    /** Gives a repository another name, such as "acme/app". Its old one still leads to it. */
    rename(from: string, to: string) {
      const repository = repositories.get(from.toLowerCase())
      if (!repository) throw new Error(`There is no repository ${from}`)
      const [, name = ''] = to.split('/')
      Object.assign(repository, { name, full_name: to, html_url: `https://github.com/${to}` })
      repositories.delete(from.toLowerCase())
      repositories.set(to.toLowerCase(), repository)
      earlierNames.set(from.toLowerCase(), repository.id)
      const gitRepository = gitRepositories.get(from)
      if (!gitRepository) return
      remotes?.link(from, to)
      gitRepositories.set(to, gitRepository)
    },
  }

  server.rest('POST /graphql', async request => {
    const { query, variables } = request.body as { query: string; variables?: unknown }
    const name = /^\s*(?:query|mutation)\s+(\w+)/m.exec(query)?.[1] ?? ''
    const resolver = resolvers.get(name)
    if (!resolver) return { body: { errors: [{ message: `The tests answer no query "${name}"` }] } }
    const answer = await resolver(variables ?? {}, request)
    const isFineGrained = request.headers.authorization?.includes(FINE_GRAINED)
    return {
      body: withhold(answer, ({ url, checkSuite }) => {
        if (checkSuite !== undefined && isFineGrained) return 'Resource not accessible by personal access token'
        const isHidden = hidden.some(owner => `${String(url)}/`.startsWith(owner))
        return isHidden ? 'Resource protected by organization SAML enforcement.' : undefined
      }),
    }
  })
  server.rest('GET /user', ({ user }) => ({ body: user }))
  server.rest('GET /user/orgs', ({ query }) => {
    const page = organisations.slice(0, Number(query.get('per_page') ?? 30))
    return { body: page.map(login => ({ login })) }
  })
  server.rest('GET /user/repos', () => ({ body: [...repositories.values()] }))
  server.rest('GET /repos/:owner/:repo', ({ params }) => {
    const repository = repositories.get(`${params.owner}/${params.repo}`.toLowerCase())
    return repository ? { body: repository } : refuse(404, 'Not Found')
  })
  const create = (owner: string, body: unknown) => {
    const { name, ...details } = body as Partial<Repository>
    if (repositories.has(`${owner}/${name}`.toLowerCase())) {
      const taken = { resource: 'Repository', code: 'custom', field: 'name' }
      const message = 'name already exists on this account'
      return refuse(422, 'Repository creation failed.', [{ ...taken, message }])
    }
    const created_at = new Date().toISOString().replace(/\.\d+/, '')
    return { status: 201, body: server.addRepository(owner, name ?? '', { ...details, created_at }) }
  }
  server.rest('POST /user/repos', ({ user, body }) => create(user.login, body))
  server.rest('POST /orgs/:owner/repos', ({ params, body }) => {
    const owner = params.owner ?? ''
    return organisations.includes(owner) ? create(owner, body) : refuse(404, 'Not Found')
  })
  server.rest('DELETE /repos/:owner/:repo', ({ params }) => {
    const isThere = repositories.delete(`${params.owner}/${params.repo}`.toLowerCase())
    return isThere ? { status: 204 } : refuse(404, 'Not Found')
  })
  return server
}

/** GitHub's answers to a program that waits for a sign-in. */
type TokenAnswer = { access_token: string } | { error: string; error_description?: string; interval?: number }
