/** The host refused the login. Trying again does not help. */
export class SshAuthError extends Error {
  override readonly name = 'SshAuthError'
}

export class SshTimeoutError extends Error {
  override readonly name = 'SshTimeoutError'
}

export class SshConnectionError extends Error {
  override readonly name = 'SshConnectionError'
}

/** Checks the client's kind of error before the message, since a host may be called "auth.example". */
export function classifyError(error: Error & { level?: string }): SshAuthError | SshTimeoutError | SshConnectionError {
  if (error instanceof SshConnectionError) return error
  const message = error.message.toLowerCase()
  const isAuth =
    error.level === undefined || error.level === 'agent'
      ? message.includes('auth') || message.includes('permission denied')
      : error.level === 'client-authentication'
  if (isAuth) return new SshAuthError(error.message, { cause: error })
  if (error.level === 'client-timeout' || message.includes('timeout') || message.includes('timed out')) {
    return new SshTimeoutError(error.message, { cause: error })
  }
  return new SshConnectionError(error.message, { cause: error })
}
