import { requestJson, TrackerRequestError } from '../trackers/index.ts'
import type { JiraIssue } from './jira-issue.ts'

const FIELDS = ['summary', 'description', 'updated', 'project', 'status', 'assignee']
/** Jira's limit for one request. */
const MAX_ISSUES = 100

export interface JiraAccount {
  /** Such as "https://acme.atlassian.net". For tokens with scopes, "https://api.atlassian.com/ex/jira/" and an id. */
  siteUrl: string
  email: string
}

/** Version 3 of Jira's REST interface, as one person sees it. */
export class JiraApi {
  readonly #siteUrl: string
  readonly #authorization: string

  constructor({ siteUrl, email }: JiraAccount, token: string) {
    this.#siteUrl = siteUrl
    this.#authorization = `Basic ${Buffer.from(`${email}:${token}`).toString('base64')}`
  }

  async readDisplayName(): Promise<string> {
    const answer = await this.#ask<{ displayName: string; errorMessages?: string[] }>('myself')
    if (answer.errorMessages) throw new Error('Failed to verify Jira token.')
    return answer.displayName
  }

  /** Returns the address of the site's pages. */
  async readPagesUrl(): Promise<string> {
    return (await this.#ask<{ baseUrl: string }>('serverInfo')).baseUrl
  }

  async search(jql: string, limit: number): Promise<JiraIssue[]> {
    const body = { jql, maxResults: Math.min(Math.max(limit, 1), MAX_ISSUES), fields: FIELDS }
    return (await this.#ask<{ issues?: JiraIssue[] }>('search/jql', body)).issues ?? []
  }

  /**
   * Returns the issues in the order of their keys, without those that are missing or hidden from the person. Issues that
   * were moved to another project have a new key, and come last.
   */
  async readIssues(keys: readonly string[]): Promise<JiraIssue[]> {
    const parts = Array.from({ length: Math.ceil(keys.length / MAX_ISSUES) }, (_, index) =>
      keys.slice(index * MAX_ISSUES, (index + 1) * MAX_ISSUES),
    )
    const answers = await Promise.all(
      parts.map(issueIdsOrKeys =>
        this.#ask<{ issues?: JiraIssue[] }>('issue/bulkfetch', { issueIdsOrKeys, fields: FIELDS }),
      ),
    )
    const found = new Map(answers.flatMap(({ issues }) => issues ?? []).map(issue => [issue.key, issue]))
    const inOrder = new Set([...keys, ...found.keys()])
    return [...inOrder].flatMap(key => found.get(key) ?? [])
  }

  /** The keys of the issues that the person viewed last, whoever is assigned to them. */
  async readRecentKeys(): Promise<string[]> {
    type Answer = { sections?: { issues?: { key: string }[] }[] }
    const { sections = [] } = await this.#ask<Answer>('issue/picker?query=&currentJQL=')
    return [...new Set(sections.flatMap(({ issues }) => issues ?? []).map(({ key }) => key))]
  }

  async readProjectKeys(): Promise<string[]> {
    return (await this.#ask<{ key: string }[]>('project')).map(({ key }) => key)
  }

  async #ask<Answer>(path: string, body?: unknown): Promise<Answer> {
    const headers = { Authorization: this.#authorization }
    const method = body === undefined ? 'GET' : 'POST'
    try {
      return await requestJson(`${this.#siteUrl}/rest/api/3/${path}`, { method, headers, body })
    } catch (error) {
      if (!(error instanceof TrackerRequestError) || error.status === undefined) throw error
      const { status, words } = error
      throw new Error(`Jira API error ${status}${words && `: ${words}`}`, { cause: error })
    }
  }
}
