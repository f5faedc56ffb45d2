/** Starts an agent in a task, at certain times or whenever something is posted to a webhook. */
export interface Automation {
  id: string
  /** Also the title of the conversations that it starts. */
  name: string
  projectId: string
  taskId: string | null
  /** The registered host that runs it. Null means that the person's own computers do. */
  hostId: string | null
  /** The project's folder on the host. */
  workingDir: string | null
  triggerType: AutomationTrigger
  /** Five cron fields, or a name such as "@daily". */
  schedule: string | null
  /** The IANA name of the time zone in which the schedule is meant. */
  timezone: string
  webhookId: string | null
  includePayloadBody: boolean
  includePayloadHeaders: boolean
  /** The agent's id. */
  provider: string
  prompt: string
  autoApprove: boolean
  enabled: boolean
  /** ISO 8601, like all times of these records. */
  nextRunAt: string | null
  createdAt: string
  updatedAt: string
}

export type AutomationTrigger = 'cron' | 'webhook'

export interface CreateAutomationInput {
  name: string
  projectId: string
  taskId?: string | null
  hostId?: string | null
  triggerType: AutomationTrigger
  schedule?: string | null
  /** "UTC" if it is absent. */
  timezone?: string | null
  webhookId?: string | null
  /** True if it is absent. */
  includePayloadBody?: boolean
  includePayloadHeaders?: boolean
  provider: string
  prompt: string
  autoApprove?: boolean
}

/** Absent fields stay as they are, and so do a schedule and a time zone that are null. Null clears other fields. */
export type UpdateAutomationInput = { id: string; enabled?: boolean } & Partial<
  Omit<CreateAutomationInput, 'projectId'>
>

/** Runs of hosts may also be "pending" or "skipped_offline". */
export type AutomationRunStatus = 'pending' | 'running' | 'completed' | 'failed' | 'skipped_offline'

export interface AutomationRun {
  id: string
  automationId: string
  /** Null if one of the person's own computers ran it. */
  hostId: string | null
  /** "completed" means that the agent was started, not that it has finished its work. */
  status: AutomationRunStatus
  /** The time that was due, or when the run was caused in another way. */
  scheduledFor: string
  startedAt: string | null
  completedAt: string | null
  output: string | null
  /** Why the run failed. */
  error: string | null
  createdAt: string
}

/** A machine that runs automations at all times. */
export interface AutomationHost {
  id: string
  name: string
  sshConnectionId: string | null
  isOnline: boolean
  lastSeenAt: string | null
  createdAt: string
}

export interface Webhook {
  id: string
  name: string
  /** The secret part of the address. */
  webhookToken: string
  /** Whatever is posted to this address starts the webhook's automations. */
  webhookUrl: string
  createdAt: string
  updatedAt: string
}
