import type { AgentEventReporter } from './agent-event-reporter.ts'
import { enrichEvent } from './agent-event.ts'
import { HookServer } from './hook-server.ts'

/** Turns the requests of agents' hooks into events of their conversations. */
export class AgentHookService {
  readonly #server = new HookServer()
  readonly #reporter: AgentEventReporter

  constructor(reporter: AgentEventReporter) {
    this.#reporter = reporter
  }

  async initialize(): Promise<void> {
    await this.#server.start(async hook => {
      const event = enrichEvent(hook)
      if (event) await this.#reporter.report({ ...event, source: 'hook' })
    })
  }

  dispose(): void {
    this.#server.stop()
  }

  /** 0 while the server is not running. Agents started then cannot report. */
  getPort(): number {
    return this.#server.getPort()
  }

  getToken(): string {
    return this.#server.getToken()
  }
}
