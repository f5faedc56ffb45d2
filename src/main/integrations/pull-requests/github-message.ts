import { errorMessage } from '#shared/error-message.ts'

interface Failure {
  message?: string
  errors?: { message?: string }[]
}

/**
 * GitHub's own message about a failed request, the most specific one. The client would add addresses and field names.
 */
export function githubMessage(error: unknown): string {
  // GraphQL lists its errors in the response itself, and REST sends them with the status.
  const { errors, response } = error as Failure & { response?: { status: number; data?: Failure | string } }
  const data = response?.data
  // An HTML page, which the client would use as the message.
  if (typeof data === 'string') return `GitHub answered with status ${response?.status}`
  return errors?.[0]?.message ?? data?.errors?.[0]?.message ?? data?.message ?? errorMessage(error)
}
