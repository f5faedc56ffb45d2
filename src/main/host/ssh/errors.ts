import { explainNoConnection } from '../../core/http/index.ts'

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

interface ClientError extends Error {
  level?: string
  code?: string
}

interface Attempt {
  host: string
  port: number
  /** How long it had time to answer, in milliseconds. */
  readyTimeout?: number
  password?: string
  privateKey?: string | Buffer
}

/** Says in a sentence why a host could not be reached or refused the login. Other failures explain themselves. */
export function explainFailure(error: ClientError, attempt: Attempt): Error {
  const { host, port, readyTimeout, password, privateKey } = attempt
  const place = port === 22 ? host : `${host}:${port}`
  if (error.level === 'client-authentication') {
    const proof = password !== undefined ? 'password' : privateKey ? 'key' : 'keys in the SSH agent'
    return new SshAuthError(`${place} refused the login. Check the username and the ${proof}.`, { cause: error })
  }
  if (error.level === 'client-timeout') {
    return new SshTimeoutError(explainNoConnection(place, 'ETIMEDOUT', readyTimeout), { cause: error })
  }
  if (error.level !== 'client-socket') return error
  return new SshConnectionError(explainNoConnection(place, error.code ?? error.message), { cause: error })
}

/** Checks the client's kind of error before the message, since a host may be called "auth.example". */
export function classifyError(error: ClientError): SshAuthError | SshTimeoutError | SshConnectionError {
  if (error instanceof SshAuthError || error instanceof SshConnectionError || error instanceof SshTimeoutError)
    return error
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
