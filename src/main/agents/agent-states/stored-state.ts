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
  // Earlier versions did not store these.
  isVague: z.boolean().default(false),
  isTold: z.boolean().default(false),
  isHeldBack: z.boolean().default(false),
  runsCommands: z.boolean().default(false),
})

/** Returns null for a state with nothing to remember, which is that of most conversations. */
export function serializeState(state: AgentState): string | null {
  const { status, isTold, runsCommands } = state
  const isShown = shownStatus(state) !== null || status === 'awaiting-input'
  return isShown || isTold || runsCommands ? JSON.stringify(state) : null
}

/** One damaged row must not make the others unreadable. */
export function parseState(text: string | null): AgentState {
  try {
    return text === null ? IDLE : STORED.parse(JSON.parse(text))
  } catch {
    return IDLE
  }
}
