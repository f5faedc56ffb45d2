import { isAttentionNotification, type AttentionNotificationType } from './agent-notifications.ts'
import type { AgentEvent } from './events.ts'

export type AgentStatus = 'idle' | 'working' | 'awaiting-input' | 'completed' | 'error'

/** What an agent is doing, and whether the person has looked at it since the last change. */
export interface AgentState {
  status: AgentStatus
  seen: boolean
  /** What the agent is waiting for while its status is "awaiting-input". */
  lastNotificationType: AttentionNotificationType | null
}

/** Returns the state that an agent's report leads to, or undefined when the report does not change it. */
export function stateAfter({ type, payload }: Pick<AgentEvent, 'type' | 'payload'>): AgentState | undefined {
  const { notificationType } = payload
  if (type === 'stop') return { status: 'completed', seen: false, lastNotificationType: null }
  if (type === 'error') return { status: 'error', seen: false, lastNotificationType: null }
  if (type !== 'notification' || !isAttentionNotification(notificationType)) return undefined
  return { status: 'awaiting-input', seen: false, lastNotificationType: notificationType }
}
