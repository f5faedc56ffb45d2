import { events } from '../../core/events/index.ts'
import { shell } from '../../core/shell/index.ts'
import { agentStates } from '../agent-states/index.ts'
import { AgentEventReporter } from './agent-event-reporter.ts'
import { AgentHookService } from './agent-hook-service.ts'

export type { AgentEventReporter }

export const agentEventReporter = new AgentEventReporter({ shell, events }, agentStates)
export const agentHookService = new AgentHookService(agentEventReporter)
