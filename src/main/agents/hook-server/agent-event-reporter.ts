import { setTimeout as delay } from 'node:timers/promises'

import { stateAfter, type AgentState } from '#shared/agent-state.ts'
import { type AgentEvent, agentEventChannel } from '#shared/events.ts'

import { maybeShowNotification, type Surroundings } from './notifications.ts'

/** A window that takes longer to say whether it has the focus is frozen, and nobody is looking at it. */
const FOCUS_ANSWER_MS = 200

/** Reports agents' events to the window, and as desktop notifications while the window has no focus. */
export class AgentEventReporter {
  readonly #surroundings: Surroundings
  /** The last known state of each conversation's agent, for a window that opens later. */
  readonly states = new Map<string, AgentState>()
  /** When a hook of each agent last reported, by `ptyId`. */
  readonly #lastHooks = new Map<string, number>()

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  async report(event: AgentEvent): Promise<void> {
    if (event.source === 'hook') this.#lastHooks.set(event.ptyId, performance.now())
    const state = stateAfter(event)
    if (state) this.states.set(event.conversationId, state)
    const { shell, events } = this.#surroundings
    const appFocused = await Promise.race([shell.isFocused(), delay(FOCUS_ANSWER_MS, false)])
    void maybeShowNotification(event, appFocused, this.#surroundings)
    events.emit(agentEventChannel, { event, appFocused })
  }

  /** Whether a hook of the agent has reported at or after `since`, a time of `performance.now()`. */
  hasHookSpoken(ptyId: string, since: number): boolean {
    return (this.#lastHooks.get(ptyId) ?? -Infinity) >= since
  }
}
