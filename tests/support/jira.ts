import { type Certificate, startHttpService, type ServiceReply, type ServiceRequest } from './http-service.ts'

interface StoredIssue {
  summary: string
  description?: unknown
  assignee?: { displayName: string } | null
}

/** The path of the site at the gateway for tokens with scopes. */
export const GATEWAY = '/ex/jira/1a2b'

export type JiraServer = Awaited<ReturnType<typeof startJira>>

/**
 * Answers as Jira's cloud service does. The site itself accepts the token "secret" of ada@example.com, and the gateway
 * only "scoped".
 */
export async function startJira(certificate: Certificate) {
  const content = {
    issues: {} as Record<string, StoredIssue>,
    /** The keys that a query finds. */
    found: {} as Record<string, string[]>,
    /** The present keys of issues that were moved to another project, by their old ones. */
    moved: {} as Record<string, string>,
  }
  const read = (named: string[]) =>
    named.flatMap(key => {
      const issue = content.issues[key]
      return issue ? { key, fields: { ...issue, status: { name: 'To Do' } } } : []
    })

  const respond = ({ path, headers, body }: ServiceRequest): ServiceReply => {
    const login = Buffer.from(headers.authorization?.split(' ')[1] ?? '', 'base64').toString()
    const isGateway = path.startsWith(GATEWAY)
    if (login !== `ada@example.com:${isGateway ? 'scoped' : 'secret'}`)
      return { status: 401, text: 'Client must be authenticated to access this resource.' }
    const { jql = '', issueIdsOrKeys = [] } = (body ?? {}) as { jql?: string; issueIdsOrKeys?: string[] }
    switch (isGateway ? path.slice(GATEWAY.length) : path) {
      case '/rest/api/3/myself':
        return { body: { displayName: 'Ada' } }
      case '/rest/api/3/serverInfo':
        return { body: { baseUrl: 'https://acme.atlassian.net' } }
      case '/rest/api/3/search/jql':
        return { body: { issues: read(content.found[jql] ?? []), isLast: true } }
      case '/rest/api/3/issue/bulkfetch': {
        const keys = issueIdsOrKeys.map(key => content.moved[key] ?? key)
        return { body: { issues: read(keys).toReversed(), issueErrors: [] } }
      }
      case '/rest/api/3/issue/picker?query=&currentJQL=': {
        const sections = [{ issues: [{ key: 'APP-2' }, { key: 'APP-1' }] }, { issues: [{ key: 'APP-2' }] }]
        return { body: { sections } }
      }
      case '/rest/api/3/project':
        return { body: Array.from({ length: 150 }, (_, index) => ({ key: index === 0 ? 'APP' : `P${index}` })) }
      default:
        return { status: 404, body: { errorMessages: ['Not found'], errors: {} } }
    }
  }
  return Object.assign(content, await startHttpService(respond, certificate))
}
