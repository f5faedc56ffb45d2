import { explain } from '../../workspace/git/index.ts'
import { readRateLimit } from './rate-limit.ts'

interface Failure {
  message?: string
  errors?: Fault[]
}

/** What was wrong with a request. Only some faults have a message. */
interface Fault {
  message?: string
  resource?: string
  field?: string
  code?: string
}

/**
 * GitHub's own message about a failed request, the most specific one. The client would add addresses and field names.
 * Also returns the messages of git.
 */
export function githubMessage(error: unknown): string {
  const limit = readRateLimit(error)
  if (limit) return limit.message
  if (isTokenRefused(error)) {
    return 'GitHub no longer accepts your sign-in. Connect it again in the settings, under "Integrations".'
  }
  // GraphQL lists its errors in the response itself, and REST sends them with the status.
  const { errors, response } = error as Failure & { response?: { status: number; data?: Failure | string } }
  const data = response?.data
  // An HTML page, which the client would use as the message.
  if (typeof data === 'string') return `GitHub answered with status ${response?.status}`
  const fault = errors?.[0] ?? data?.errors?.[0]
  return fault?.message ?? [data?.message ?? explain(error), fault && describeFault(fault)].filter(Boolean).join(': ')
}

export function isTokenRefused(error: unknown): boolean {
  return (error as { status?: number }).status === 401
}

const FAULTS: Record<string, string> = {
  missing: 'does not exist',
  missing_field: 'is missing',
  invalid: 'is not valid',
  already_exists: 'is already taken',
}

/** Such as "head is not valid". */
function describeFault({ field, resource, code = '' }: Fault): string {
  return `${field ?? resource} ${FAULTS[code] ?? 'is not accepted'}`
}
