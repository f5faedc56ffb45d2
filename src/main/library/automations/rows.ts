/*
 * Translates rows of the account service, with their snake_case columns, into the camelCase
 * objects that the rest of the program shares. Each row type goes with one function, which copies
 * it field by field and leaves the row as it is. Some nullable columns get a default in place of
 * null, while the other nulls pass through for the caller to deal with.
 */
import type {
  Automation,
  AutomationHost,
  AutomationRun,
  AutomationRunStatus,
  AutomationTrigger,
  Webhook,
} from '#shared/automations.ts'

import { authServer } from '../../core/account/index.ts'

/** A row of the account service's table `automations`. */
export interface AutomationRow {
  id: string
  name: string
  project_id: string
  task_id: string | null
  host_id: string | null
  working_dir: string | null
  trigger_type: AutomationTrigger | null
  schedule: string | null
  timezone: string | null
  webhook_id: string | null
  include_payload_body: boolean | null
  include_payload_headers: boolean | null
  provider: string
  prompt: string
  auto_approve: boolean | null
  enabled: boolean
  next_run_at: string | null
  created_at: string
  updated_at: string
}

/**
 * scheduled_for is the moment that the run counts for, and started_at the time at which its start
 * was recorded. For a run that is made up for later, the two can lie far apart.
 */
export interface RunRow {
  id: string
  automation_id: string
  host_id: string | null
  status: AutomationRunStatus
  scheduled_for: string
  started_at: string | null
  completed_at: string | null
  output: string | null
  error: string | null
  created_at: string
}

export interface HostRow {
  id: string
  name: string
  ssh_connection_id: string | null
  is_online: boolean | null
  last_seen_at: string | null
  created_at: string
}

export interface WebhookRow {
  id: string
  name: string
  webhook_token: string
  created_at: string
  updated_at: string
}

/**
 * The defaults replace null only, since ?? lets false through: include_payload_body becomes true
 * when it is null, but stays false when false was stored.
 */
export function toAutomation(row: AutomationRow): Automation {
  return {
    id: row.id,
    name: row.name,
    projectId: row.project_id,
    taskId: row.task_id,
    hostId: row.host_id,
    workingDir: row.working_dir,
    triggerType: row.trigger_type ?? 'cron',
    schedule: row.schedule,
    timezone: row.timezone ?? 'UTC',
    webhookId: row.webhook_id,
    includePayloadBody: row.include_payload_body ?? true,
    includePayloadHeaders: row.include_payload_headers ?? false,
    provider: row.provider,
    prompt: row.prompt,
    autoApprove: row.auto_approve ?? false,
    enabled: row.enabled,
    nextRunAt: row.next_run_at,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

export function toRun(row: RunRow): AutomationRun {
  return {
    id: row.id,
    automationId: row.automation_id,
    hostId: row.host_id,
    status: row.status,
    scheduledFor: row.scheduled_for,
    startedAt: row.started_at,
    completedAt: row.completed_at,
    output: row.output,
    error: row.error,
    createdAt: row.created_at,
  }
}

/**
 * An unknown online state, stored as null, counts as offline.
 */
export function toHost(row: HostRow): AutomationHost {
  return {
    id: row.id,
    name: row.name,
    sshConnectionId: row.ssh_connection_id,
    isOnline: row.is_online ?? false,
    lastSeenAt: row.last_seen_at,
    createdAt: row.created_at,
  }
}

/**
 * The address is put together on each call from the current base URL and the token, so a row with
 * a new token gives a new address.
 */
export function toWebhook(row: WebhookRow): Webhook {
  return {
    id: row.id,
    name: row.name,
    webhookToken: row.webhook_token,
    webhookUrl: `${authServer().baseUrl}/functions/v1/webhook/${row.webhook_token}`,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}
