import { isAttentionNotification, type AttentionNotificationType } from './agent-notifications.ts'
import type { AgentEvent } from './events.ts'

export type AgentStatus = 'idle' | 'working' | 'awaiting-input' | 'completed' | 'error'

/** What an agent is doing, and whether the person has looked at it since. */
export interface AgentState {
  status: AgentStatus
  seen: boolean
  /** What it waits for, while it is "awaiting-input". */
  lastNotificationType: AttentionNotificationType | null
}

/** What an agent's report says of its state. Undefined when it says nothing of that. */
export function stateAfter({ type, payload }: Pick<AgentEvent, 'type' | 'payload'>): AgentState | undefined {
  const { notificationType } = payload
  if (type === 'stop') return { status: 'completed', seen: false, lastNotificationType: null }
  if (type === 'error') return { status: 'error', seen: false, lastNotificationType: null }
  if (type !== 'notification' || !isAttentionNotification(notificationType)) return undefined
  return { status: 'awaiting-input', seen: false, lastNotificationType: notificationType }
}
