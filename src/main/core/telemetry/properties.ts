export type EventProperties = Record<string, unknown>

/** The properties that callers may send with an event. All others are dropped. */
const ALLOWED = new Set([
  'active_view',
  'active_main_panel',
  'active_right_panel',
  'focused_region',
  'view',
  'from_view',
  'to_view',
  'main_panel',
  'right_panel',
  'trigger',
  'event_ts_ms',
  'session_id',
  'project_id',
  'task_id',
  'conversation_id',
  'side',
  'region',
  'panel',
  'from_status',
  'to_status',
  'has_issue',
  'is_first_in_task',
  'is_draft',
  'exit_code',
  'setting',
  'severity',
  'component',
  'action',
  'user_action',
  'operation',
  'endpoint',
  'session_errors',
  'error_timestamp',
  'schema_version',
  'provider',
  'source',
  'has_initial_prompt',
  'state',
  'success',
  'error_type',
  'github_username',
  'account_id',
  'enabled',
  'app',
  'applied_migrations_bucket',
  'recovered',
  'date',
  'timezone',
  'scope',
  'strategy',
  'conflicts',
  'count',
  'terminal_id',
  'was_crash',
  'type',
  'step',
  'step_index',
  'step_count',
])

const EXCEPTION_FIELDS = new Set([
  '$exception_message',
  '$exception_type',
  '$exception_stack_trace_raw',
  '$exception_fingerprint',
])

const MAX_TEXT = 100
const MAX_EXCEPTION_TEXT = 2000
const MAX_NUMBER = 1_000_000
/** The last millisecond that has 13 digits, in the year 2286. */
const MAX_TIME = 9_999_999_999_999

const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max)

export function sanitizeProperties(properties: EventProperties): EventProperties {
  const clean: EventProperties = {}
  for (const [name, value] of Object.entries(properties)) {
    const isExceptionField = EXCEPTION_FIELDS.has(name)
    if (!isExceptionField && !ALLOWED.has(name)) continue
    if (typeof value === 'string') {
      clean[name] = value.trim().slice(0, isExceptionField ? MAX_EXCEPTION_TEXT : MAX_TEXT)
    } else if (typeof value === 'number') {
      clean[name] =
        name === 'event_ts_ms' ? clamp(Math.trunc(value), 0, MAX_TIME) : clamp(value, -MAX_NUMBER, MAX_NUMBER)
    } else if (typeof value === 'boolean' || value === null) {
      clean[name] = value
    }
  }
  return clean
}
