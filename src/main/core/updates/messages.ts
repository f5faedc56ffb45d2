import { errorMessage } from '#shared/error-message.ts'

const LONGEST_MESSAGE = 240
const UNKNOWN = 'Unknown update error'

/** Servers and proxies answer with whole pages, of which only the sentence before them is worth reading. */
export function stripMarkupAndTruncate(text: string | undefined): string {
  const words = (text ?? '')
    .replace(/Data:.*/s, '')
    .replace(/<(?:!DOCTYPE )?html.*/is, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (words === '') return UNKNOWN
  return words.length > LONGEST_MESSAGE ? `${words.slice(0, LONGEST_MESSAGE)}…` : words
}

interface Refusal {
  statusCode?: unknown
  code?: unknown
  status?: unknown
  statusMessage?: string
  description?: string
}

export function formatUpdaterError(error: unknown): string {
  const { statusCode, code, status, statusMessage, description } = (error ?? {}) as Refusal
  // Other errors have codes too, such as "ENOSPC", which are no answers of a server.
  const answered = [statusCode, code, status].find(value => typeof value === 'number')
  if (answered !== undefined) {
    const reason = statusMessage || description
    return `Update request failed with HTTP ${answered}${reason ? `: ${stripMarkupAndTruncate(reason)}` : ''}`
  }
  return stripMarkupAndTruncate(error === undefined || error === null ? undefined : errorMessage(error))
}
