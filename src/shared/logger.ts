const ORDER = { debug: 10, info: 20, warn: 30, error: 40 } as const

export type LogLevel = keyof typeof ORDER

export interface Logger {
  readonly level: LogLevel
  debug(...args: unknown[]): void
  info(...args: unknown[]): void
  warn(...args: unknown[]): void
  error(...args: unknown[]): void
}

interface LoggerOptions {
  envLevel?: string
  debugFlag?: boolean
}

export function parseLogLevel(text: string | undefined): LogLevel | undefined {
  const name = text?.trim().toLowerCase()
  return name && Object.hasOwn(ORDER, name) ? (name as LogLevel) : undefined
}

export function resolveLogLevel({ envLevel, debugFlag }: LoggerOptions): LogLevel {
  return parseLogLevel(envLevel) ?? (debugFlag ? 'debug' : 'warn')
}

export function createLogger(options: LoggerOptions = {}): Logger {
  const level = resolveLogLevel(options)
  const write =
    (of: LogLevel) =>
    (...args: unknown[]) => {
      if (of === 'error' || ORDER[of] >= ORDER[level]) console[of](...args)
    }
  return { level, debug: write('debug'), info: write('info'), warn: write('warn'), error: write('error') }
}
