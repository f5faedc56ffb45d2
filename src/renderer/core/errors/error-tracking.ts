import { log } from '../log/index.ts'
import { captureTelemetry } from '../telemetry/index.ts'
import { classOf, severityOf, type Severity } from './classify.ts'

/** Where an error happened. Other fields may be added; objects are shortened to a short text. */
export interface ErrorContext {
  error_type?: string
  severity?: Severity
  component?: string
  action?: string
  user_action?: string
  operation?: string
  endpoint?: string
  task_id?: string
  project_id?: string
  provider?: string
  [name: string]: unknown
}

/** One fault often causes many errors in a row, of which only the first is reported. */
const QUIET_MS = 100
const SECRETIVE = /password|token|secret|key|auth/i

function shorten(value: unknown): unknown {
  if (typeof value === 'number' || typeof value === 'boolean') return value
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  return text?.slice(0, 200)
}

function describe(context: ErrorContext): Record<string, unknown> {
  const described: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(context)) {
    if (SECRETIVE.test(name) || value === null) continue
    try {
      described[name] = shorten(value)
    } catch {
      // A value that cannot be serialised, such as a cyclic object.
    }
  }
  return described
}

class RendererErrorTracking {
  #sessionErrors = 0
  #lastErrorTimestamp = 0

  /** Reports an error to the analytics and the log. Never throws. */
  captureException(error: unknown, context: ErrorContext = {}): void {
    const now = Date.now()
    if (now - this.#lastErrorTimestamp < QUIET_MS) return
    this.#lastErrorTimestamp = now
    this.#sessionErrors++
    try {
      const { message, stack = '' } = error instanceof Error ? error : new Error(String(error))
      const { error_type: errorType, component = 'renderer', ...more } = context
      const { action, operation, severity = severityOf(message, errorType) } = more
      const kind = classOf(message)
      captureTelemetry('$exception', {
        $exception_message: (message || 'Unknown error').slice(0, 500),
        $exception_type: errorType ?? kind,
        $exception_stack_trace_raw: stack.slice(0, 2000),
        $exception_fingerprint: `${component}_${operation ?? action ?? 'unknown'}_${kind}`,
        session_errors: this.#sessionErrors,
        error_timestamp: new Date(now).toISOString(),
        user_agent: navigator.userAgent,
        viewport: `${innerWidth}x${innerHeight}`,
        ...describe(more),
        severity,
        component,
      })
      log.error('[ErrorTracking]', message, { severity, component, action })
    } catch (failure) {
      log.warn('Failed to capture exception:', failure)
    }
  }

  captureComponentError(error: unknown, component: string, context?: ErrorContext): void {
    this.captureException(error, { error_type: 'render_error', severity: 'high', component, ...context })
  }
}

export const errorTracking = new RendererErrorTracking()

/** Reports all uncaught errors and unhandled rejections. */
export function trackUnhandledErrors(): void {
  addEventListener('error', ({ error, message, filename, lineno, colno }) => {
    errorTracking.captureException(error ?? new Error(message), {
      error_type: 'unhandled_error',
      severity: 'critical',
      component: 'global',
      filename,
      lineno,
      colno,
    })
  })
  addEventListener('unhandledrejection', ({ reason }) => {
    errorTracking.captureException(reason ?? new Error('Unhandled Promise Rejection'), {
      error_type: 'unhandled_rejection',
      severity: 'high',
      component: 'global',
    })
  })
}
