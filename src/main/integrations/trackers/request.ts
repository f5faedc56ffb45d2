import { httpRequest, type HttpRequest } from '../../core/http/index.ts'

/** The tracker refused the request, or something else answered it. */
export class TrackerRequestError extends Error {
  /** Absent when something else than the tracker answered. */
  readonly status?: number
  /** The server's own error message, if it sent one. */
  readonly words: string

  constructor(message: string, status?: number, words = '') {
    super(message)
    this.name = 'TrackerRequestError'
    this.status = status
    this.words = words
  }
}

interface JsonRequest extends Omit<HttpRequest, 'body' | 'headers'> {
  headers: Record<string, string>
  /** Sent as JSON. */
  body?: unknown
  /** Redirects to addresses that begin like this are followed, since renamed projects cause them. */
  within?: string
}

const MOST_REDIRECTS = 5

/** The longest part of a server's own message that is shown. */
const MAX_WORDS = 200

/**
 * Sends a JSON request to a tracker. Throws a `NetworkError` without an answer, and a `TrackerRequestError` when the
 * answer is a refusal or not JSON. Redirects to other servers are not followed, since they would get the token.
 */
export async function requestJson<T>(
  address: string,
  { within, ...request }: JsonRequest,
  redirects = MOST_REDIRECTS,
): Promise<T> {
  const { headers, body } = request
  // Pages show keys cut short by "…", which no header can contain.
  if (/[^\x20-\x7e]/.test(Object.values(headers).join(''))) {
    throw new TrackerRequestError('The key has characters that do not belong to it. Copy all of it again.')
  }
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
  const { host, origin } = new URL(address)
  const location = response.headers.get('location')
  if (status >= 300 && status < 400 && location) {
    const target = new URL(location, address)
    if (within && body === undefined && redirects > 0 && target.href.startsWith(within)) {
      return requestJson(target.href, { within, ...request }, redirects - 1)
    }
    // Most servers redirect HTTP to HTTPS on the same host, so the message names the whole new origin.
    const place = target.origin === origin ? target.pathname : target.origin
    throw new TrackerRequestError(`${host} sends requests on to ${place}. Check the address.`)
  }
  const text = await response.text()
  const isPage = text.trimStart().startsWith('<')
  if (!response.ok && !(isPage && status === 404)) {
    const words = isPage ? '' : readWords(text.trim())
    throw new TrackerRequestError(`${host} answered with status ${status}${words && `: ${words}`}`, status, words)
  }
  try {
    return JSON.parse(text) as T
  } catch {
    throw new TrackerRequestError(`${host} answered with a web page instead of data. Check the address.`)
  }
}

/** Reads the message from a refusal: a line of text, or one of the usual fields in JSON. */
function readWords(text: string): string {
  try {
    const { message, error, errors, errorMessages } = JSON.parse(text)
    const places: unknown[] = [errors?.[0]?.message, error?.message, errorMessages?.[0], message]
    return (places.find(words => typeof words === 'string') ?? text).slice(0, MAX_WORDS)
  } catch {
    return text.slice(0, MAX_WORDS)
  }
}
