import { type Certificate, startHttpService, type ServiceReply, type ServiceRequest } from './http-service.ts'

export interface TrackerServer {
  /** The address that people enter, here with a path of its own. */
  instanceUrl: string
  token: string
  requests: readonly ServiceRequest[]
  /**
   * Takes precedence over the usual replies. The key is the whole request path, so it must include
   * "/code" and any query, for example "/code/api/v4/user".
   */
  answer: Awaited<ReturnType<typeof startHttpService>>['answer']
  close: () => Promise<void>
}

const TOKEN = 'token-of-ada'
/** A token of the same person that can read their account, but no issues. */
export const NARROW_TOKEN = 'narrow-token'
const INSTANCE_PATH = '/code'

/** A GitLab with one person and the project "acme/tools/app", which was called "acme/old-app" before. */
export async function startGitLab(certificate?: Certificate): Promise<TrackerServer> {
  const web_url = 'https://gitlab.example/acme/tools/app'
  const project = { id: 5, name: 'App', path_with_namespace: 'acme/tools/app', web_url }
  const ada = { id: 1, username: 'ada', name: 'Ada Lovelace' }
  // The number in the address differs from the id: issue 2 has id 102. Higher numbers have later
  // update times, and only issue 3 is closed.
  const issues = [1, 2, 3].map(iid => ({
    id: iid + 100,
    iid,
    project_id: project.id,
    title: `Issue ${iid}`,
    description: iid === 1 ? 'It breaks' : null,
    state: iid === 3 ? 'closed' : 'opened',
    assignee: iid === 1 ? ada : null,
    assignees: iid === 1 ? [ada] : [],
    web_url: `${web_url}/-/issues/${iid}`,
    updated_at: `2026-01-0${iid}T00:00:00.000Z`,
  }))
  return serve(({ headers }, path, query) => {
    const token = headers['private-token']
    if (token !== TOKEN && token !== NARROW_TOKEN) return { status: 401, body: { message: '401 Unauthorized' } }
    if (path === '/api/v4/user') return { body: ada }
    // Must stay below the account check, or the narrow token could not read its account either.
    // Every other path gets 403, even an unknown one.
    if (token === NARROW_TOKEN) {
      const error_description = 'The request requires higher privileges than provided by the access token.'
      return { status: 403, body: { error: 'insufficient_scope', error_description, scope: 'api read_api' } }
    }
    const projects = '/api/v4/projects'
    if (path === `${projects}/${encodeURIComponent('acme/old-app')}`) return moveTo(`${projects}/${project.id}`, 302)
    // The path is compared while still percent-encoded, so the project answers to "5" and to
    // "acme%2Ftools%2Fapp", but not to plain slashes.
    const names = [project.id, encodeURIComponent(project.path_with_namespace)]
    if (names.some(name => path === `${projects}/${name}`)) return { body: project }
    if (path === `${projects}/${project.id}/issues`) {
      const [state, term] = [query.get('state'), query.get('search') ?? '']
      const found = issues.filter(
        issue => issue.state === state && `${issue.title} ${issue.description}`.includes(term),
      )
      // Reversing puts the latest update first. With state "opened" and `per_page` 1, issues 1 and
      // 2 are found and only 2 is returned.
      return { body: found.toReversed().slice(0, Number(query.get('per_page') ?? 20)) }
    }
    const named = issues.find(({ iid }) => path === `${projects}/${project.id}/issues/${iid}`)
    if (named) return { body: named }
    return { status: 404, body: { message: '404 Not Found' } }
  }, certificate)
}

/** A Forgejo with one person and the repository "acme/app", which was called "acme/old-app" before. */
export async function startForgejo(): Promise<TrackerServer> {
  const ada = { id: 1, login: 'ada', full_name: '' }
  // Without an assignee, `assignees` is null here, where the GitLab data has an empty list.
  const issues = [1, 2, 3].map(number => ({
    id: number + 100,
    number,
    title: `Issue ${number}`,
    body: number === 1 ? 'It breaks' : '',
    state: number === 3 ? 'closed' : 'open',
    assignee: number === 1 ? ada : null,
    assignees: number === 1 ? [ada] : null,
    html_url: `https://forgejo.example/acme/app/issues/${number}`,
    updated_at: `2026-01-0${number}T00:00:00Z`,
  }))
  return serve(({ headers }, path, query) => {
    const token = headers.authorization?.replace('token ', '')
    if (token !== TOKEN && token !== NARROW_TOKEN) return { status: 401, body: { message: 'invalid token' } }
    if (path === '/api/v1/user') return { body: ada }
    if (token === NARROW_TOKEN) {
      const message = 'token does not have at least one of required scope(s): [read:issue]'
      return { status: 403, body: { message, url: 'https://forgejo.example/api/swagger' } }
    }
    // The query has to travel along, because the target address answers only with `type=issues`.
    if (path === '/api/v1/repos/acme/old-app/issues') {
      return moveTo(`/api/v1/repos/acme/app/issues?${query.toString()}`, 307)
    }
    if (path === '/api/v1/repos/acme/app/issues' && query.get('type') === 'issues') {
      const [state, term] = [query.get('state'), query.get('q') ?? '']
      const found = issues.filter(issue => issue.state === state && `${issue.title} ${issue.body}`.includes(term))
      return { body: found.toReversed().slice(0, Number(query.get('limit') ?? 30)) }
    }
    return { status: 404, body: { message: 'The target could not be found.' } }
  })
}

function moveTo(path: string, status: number): ServiceReply {
  // The prefix is put back because `serve` removed it. The empty text keeps the body empty;
  // without it the service would send "{}".
  return { status, headers: { Location: INSTANCE_PATH + path }, text: '' }
}

async function serve(
  respond: (request: ServiceRequest, path: string, query: URLSearchParams) => ServiceReply,
  certificate?: Certificate,
): Promise<TrackerServer> {
  const { url, ...service } = await startHttpService(request => {
    const { pathname, searchParams } = new URL(request.path, 'http://tracker')
    // The slash at the end keeps out paths that merely begin alike, such as "/codex".
    if (!pathname.startsWith(`${INSTANCE_PATH}/`)) return { status: 404, body: {} }
    return respond(request, pathname.slice(INSTANCE_PATH.length), searchParams)
  }, certificate)
  return { ...service, instanceUrl: url + INSTANCE_PATH, token: TOKEN }
}
