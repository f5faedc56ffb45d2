import { errorMessage } from '#shared/error-message.ts'

import { ExecError } from '../../host/exec/index.ts'

/** The message of a failed command: git's own words if it printed any. */
export function failureText(error: unknown): string {
  const said = error instanceof ExecError && (error.stderr.trim() || error.stdout.trim())
  return said || errorMessage(error)
}

/**
 * For `catch()`: returns `answer` when git refused the command. Rethrows all other errors, such as an unreachable host.
 */
export function whenRefused<T>(answer: T): (error: unknown) => T {
  return error => {
    if (error instanceof ExecError) return answer
    throw error
  }
}

const AUTH_TEXTS = [
  'Authentication failed',
  'authentication failed',
  'Permission denied',
  'could not read Username',
  'could not read Password',
]
const NETWORK_TEXTS = [
  'Could not resolve host',
  'could not resolve host',
  'Network is unreachable',
  'No route to host',
  'Connection refused',
  'Connection timed out',
  'Operation timed out',
  'unable to connect',
  'Failed to connect',
]

/** Recognises the errors that every command with a remote can have. */
export function networkFailure(message: string): 'auth_failed' | 'network_error' | undefined {
  if (includesAny(message, AUTH_TEXTS)) return 'auth_failed'
  return includesAny(message, NETWORK_TEXTS) ? 'network_error' : undefined
}

export function includesAny(text: string, parts: readonly string[]): boolean {
  return parts.some(part => text.includes(part))
}
