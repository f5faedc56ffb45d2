export { AgentEventReporter } from './agent-event-reporter.ts'
export { AgentHookService } from './agent-hook-service.ts'
