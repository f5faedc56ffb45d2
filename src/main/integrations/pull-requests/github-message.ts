import { errorMessage } from '#shared/error-message.ts'

interface Failure {
  message?: string
  errors?: { message?: string }[]
}

/** What GitHub says of a request that failed, the most exact first. The client adds addresses and field names to it. */
export function githubMessage(error: unknown): string {
  // GraphQL lists what went wrong in an answer of its own; the other service sends it with the status.
  const { errors, response } = error as Failure & { response?: { status: number; data?: Failure | string } }
  const data = response?.data
  // A page, which the client would give as a whole.
  if (typeof data === 'string') return `GitHub answered with status ${response?.status}`
  return errors?.[0]?.message ?? data?.errors?.[0]?.message ?? data?.message ?? errorMessage(error)
}
