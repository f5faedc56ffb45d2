import { setTimeout as delay } from 'node:timers/promises'

import { stateAfter, type AgentState } from '#shared/agent-state.ts'
import { type AgentEvent, agentEventChannel } from '#shared/events.ts'

import { maybeShowNotification, type Surroundings } from './notifications.ts'

/** A window that takes longer to say whether it has the focus is frozen, and nobody is looking at it. */
const FOCUS_ANSWER_MS = 200

/** Takes what became known of an agent to the window, and to the desktop while the person is elsewhere. */
export class AgentEventReporter {
  readonly #surroundings: Surroundings
  /** What each conversation's agent was last known to do, for a window that was not there when it said so. */
  readonly states = new Map<string, AgentState>()
  /** When each agent last told something, by its `ptyId`. */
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

  /** The agent has told by itself what it is doing, since that moment of `performance.now()`. */
  hasHookSpoken(ptyId: string, since: number): boolean {
    return (this.#lastHooks.get(ptyId) ?? -Infinity) >= since
  }
}
