import { events } from '../../core/events/index.ts'
import { AgentStates } from './agent-states.ts'

export type { AgentStates }

export const agentStates = new AgentStates(events)
