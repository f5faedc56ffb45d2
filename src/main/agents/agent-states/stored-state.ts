import { z } from 'zod'

import {
  AGENT_STATUSES,
  ATTENTION_NOTIFICATION_TYPES,
  IDLE,
  shownStatus,
  type AgentState,
} from '#shared/agent-state.ts'

const STORED: z.ZodType<AgentState> = z.object({
  status: z.enum(AGENT_STATUSES),
  seen: z.boolean(),
  lastNotificationType: z.enum(ATTENTION_NOTIFICATION_TYPES).nullable(),
  isGuess: z.boolean(),
  mayWork: z.boolean(),
})

/** Returns null for a state with nothing to remember, which is that of most conversations. */
export function serializeState(state: AgentState): string | null {
  return shownStatus(state) === null && state.status !== 'awaiting-input' ? null : JSON.stringify(state)
}

/** One damaged row must not make the others unreadable. */
export function parseState(text: string | null): AgentState {
  try {
    return text === null ? IDLE : STORED.parse(JSON.parse(text))
  } catch {
    return IDLE
  }
}
