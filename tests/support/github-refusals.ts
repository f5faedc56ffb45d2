import type { ServiceReply } from './http-service.ts'

export interface GraphqlAnswer {
  data?: unknown
  errors?: { type?: string; path?: (string | number)[]; message: string }[]
}

interface Fault {
  resource: string
  code: string
  field?: string
  message?: string
}

export function refuse(status: number, message: string, errors?: Fault[]): ServiceReply {
  return { status, body: { message, errors, documentation_url: 'https://docs.github.com/rest' } }
}

/** How the tokens begin that people create with single rights. */
export const FINE_GRAINED = 'github_pat_'

export interface Limit {
  kind: 'hourly' | 'burst'
  until: number
}

/** Over the hourly limit, GitHub answers with status 200 and the time at which the next hour begins. */
export function refuseMore({ kind, until }: Limit): ServiceReply {
  if (kind === 'burst') {
    const headers = { 'Retry-After': String(Math.ceil((until - Date.now()) / 1000)) }
    return { ...refuse(403, 'You have exceeded a secondary rate limit.'), headers }
  }
  const headers = { 'X-RateLimit-Remaining': '0', 'X-RateLimit-Reset': String(Math.ceil(until / 1000)) }
  return { headers, body: { errors: [{ type: 'RATE_LIMITED', message: 'API rate limit exceeded for user ID 1.' }] } }
}

/** Replaces each object that has a reason to be hidden by null, also in lists, and adds an error for it. */
export function withhold(answer: GraphqlAnswer, reasonToHide: (value: Record<string, unknown>) => string | undefined) {
  const errors = [...(answer.errors ?? [])]
  const copy = (value: unknown, path: (string | number)[]): unknown => {
    if (Array.isArray(value)) return value.map((entry, index) => copy(entry, [...path, index]))
    if (typeof value !== 'object' || value === null) return value
    const message = reasonToHide(value as Record<string, unknown>)
    if (message === undefined) {
      return Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, copy(entry, [...path, name])]))
    }
    errors.push({ type: 'FORBIDDEN', path, message })
    return null
  }
  const data = copy(answer.data, [])
  return errors.length > 0 ? { data, errors } : { data }
}
