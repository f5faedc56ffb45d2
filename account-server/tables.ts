import { randomBytes } from 'node:crypto'

export interface Table {
  /** Whose a row is: the column with the id of the account, or the one with the id of a row that the account owns. */
  owner: { column: string; of?: string }
  text: string[]
  boolean?: string[]
  json?: string[]
  /** Rows that repeat the values of these columns are refused. */
  unique?: string[]
  /** The column by which many rows are sorted to find the latest ones. */
  sortedBy?: string
  /** Fill in what an insert leaves out. Every row gets an `id` and a `created_at` as well. */
  defaults?: Record<string, () => string>
  /** Rows are deleted after this time. */
  keptDays?: number
}

const now = () => new Date().toISOString()
export const makeWebhookToken = () => randomBytes(32).toString('hex')

/** The tables of the accounts' data. A new table or column is created at the next start. */
export const TABLES: Record<string, Table> = {
  profiles: {
    owner: { column: 'id' },
    text: [
      'onboarding_completed_at',
      'work_mode',
      'role',
      'use_case',
      'contact_email',
      'phone',
      'what_building',
      'uses_agents',
      'agent_use_case',
    ],
  },
  leads: {
    owner: { column: 'user_id' },
    text: ['email', 'phone', 'what_building', 'uses_agents', 'agent_use_case', 'message'],
  },
  consulting_leads: { owner: { column: 'user_id' }, text: ['message'] },
  automations: {
    owner: { column: 'user_id' },
    text: [
      'name',
      'project_id',
      'task_id',
      'host_id',
      'working_dir',
      'trigger_type',
      'schedule',
      'timezone',
      'webhook_id',
      'provider',
      'prompt',
      'next_run_at',
      'updated_at',
    ],
    boolean: ['include_payload_body', 'include_payload_headers', 'auto_approve', 'enabled'],
    defaults: { updated_at: now },
  },
  automation_runs: {
    owner: { column: 'automation_id', of: 'automations' },
    text: ['host_id', 'status', 'scheduled_for', 'started_at', 'completed_at', 'output', 'error'],
    unique: ['automation_id', 'scheduled_for'],
    sortedBy: 'scheduled_for',
  },
  hosts: {
    owner: { column: 'user_id' },
    text: ['name', 'token_hash', 'ssh_connection_id', 'last_seen_at'],
    boolean: ['is_online'],
  },
  webhooks: {
    owner: { column: 'user_id' },
    text: ['name', 'webhook_token', 'updated_at'],
    unique: ['webhook_token'],
    defaults: { updated_at: now, webhook_token: makeWebhookToken },
  },
  webhook_events: {
    owner: { column: 'webhook_id', of: 'webhooks' },
    text: [],
    json: ['payload_body', 'payload_headers'],
    keptDays: 30,
  },
}

export type ColumnKind = 'text' | 'boolean' | 'json'

export function columnsOf({ owner, text, boolean = [], json = [] }: Table): Map<string, ColumnKind> {
  return new Map([
    ...['id', 'created_at', owner.column, ...text].map(name => [name, 'text'] as const),
    ...boolean.map(name => [name, 'boolean'] as const),
    ...json.map(name => [name, 'json'] as const),
  ])
}
