import { errorMessage } from '#shared/error-message.ts'

/**
 * Reads what an access token says, without checking its signature: only the service can do that, and it does for each
 * request.
 */
function readClaims(token: string): { sub?: unknown; exp?: unknown } {
  return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()) as object
}

export function userIdOf(token: string): string {
  try {
    const { sub } = readClaims(token)
    if (typeof sub !== 'string' || !sub) throw new Error('JWT missing sub claim')
    return sub
  } catch (error) {
    throw new Error(`Failed to extract user ID from JWT: ${errorMessage(error)}`, { cause: error })
  }
}

/** Whether a token expires within this time. Unknown forms never do, and are then refused by the service. */
export function expiresWithin(token: string, ms: number): boolean {
  try {
    const { exp } = readClaims(token)
    return typeof exp === 'number' && exp * 1000 < Date.now() + ms
  } catch {
    return false
  }
}
