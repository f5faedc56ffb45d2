import { httpRequest, type HttpRequest } from '../../core/http/index.ts'

/** An answer, but not the one that was asked for. */
export class TrackerRequestError extends Error {
  /** Absent when something else than the tracker answered. */
  readonly status?: number

  constructor(message: string, status?: number) {
    super(message)
    this.name = 'TrackerRequestError'
    this.status = status
  }
}

interface JsonRequest extends Omit<HttpRequest, 'body' | 'headers'> {
  headers: Record<string, string>
  /** Sent as JSON. */
  body?: unknown
}

/** The longest part of a server's own words that a message holds. */
const MAX_WORDS = 200

/**
 * Asks a tracker that speaks JSON. Fails with a `NetworkError` without an answer, and with a `TrackerRequestError` when
 * the answer is a refusal or no JSON. It follows no redirect: that would show the token to whoever it leads to.
 */
export async function requestJson<T>(address: string, { headers, body, ...request }: JsonRequest): Promise<T> {
  const response = await httpRequest(address, {
    ...request,
    redirect: 'manual',
    headers: {
      Accept: 'application/json',
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...headers,
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  })
  const { status } = response
  const { host } = new URL(address)
  const location = response.headers.get('location')
  if (status >= 300 && status < 400 && location) {
    const target = new URL(location, address)
    const place = target.host === host ? target.pathname : target.origin
    throw new TrackerRequestError(`${host} sends requests on to ${place}. Check the address.`)
  }
  const text = await response.text()
  const isPage = text.trimStart().startsWith('<')
  if (!response.ok && !(isPage && status === 404)) {
    const words = isPage ? '' : text.trim().slice(0, MAX_WORDS)
    throw new TrackerRequestError(`${host} answered with status ${status}${words && `: ${words}`}`, status)
  }
  try {
    return JSON.parse(text) as T
  } catch {
    throw new TrackerRequestError(`${host} answered with a web page instead of data. Check the address.`)
  }
}
