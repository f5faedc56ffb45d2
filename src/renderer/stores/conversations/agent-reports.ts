import { stateAfter, type AgentState } from '#shared/agent-state.ts'
import { agentEventChannel, agentSessionExitedChannel } from '#shared/events.ts'
import type { LiveTask } from '#shared/tasks.ts'

import { events } from '../../core/rpc/index.ts'
import { soundPlayer } from './sound-player.ts'

/** Who wants to know what becomes known of an agent. */
interface Follower {
  apply(state: AgentState): void
  /** The agent's process has ended. */
  clearWorking(): void
  connect(): void
}

/**
 * Hears every agent from the window's start on. One can ask or finish before the window knows its conversation: what it
 * said last is kept until then.
 */
class AgentReports {
  readonly #followers = new Map<string, Follower>()
  readonly #kept = new Map<string, AgentState>()
  /** Agents that ran before this window was there. Only who is connected to one can hear it ask. */
  readonly #running = new Set<string>()

  /** Once, at the start of the window. */
  start(): void {
    events.on(agentEventChannel, ({ event, appFocused }) => {
      const state = stateAfter(event)
      if (!state) return
      this.#tell(event.conversationId, state)
      if (state.status === 'awaiting-input') void soundPlayer.play('needs_attention', appFocused)
      if (state.status === 'completed') void soundPlayer.play('task_complete', appFocused)
    })
    events.on(agentSessionExitedChannel, ({ conversationId }) => {
      this.#running.delete(conversationId)
      const follower = this.#followers.get(conversationId)
      if (follower) follower.clearWorking()
      else if (!this.#kept.has(conversationId)) this.#kept.set(conversationId, IDLE)
    })
  }

  /** Takes over what the main process knows from before. */
  recall(agents: LiveTask['agents']): void {
    for (const { conversationId, state, isRunning } of agents) {
      if (state) this.#tell(conversationId, state)
      if (!isRunning) continue
      const follower = this.#followers.get(conversationId)
      if (follower) follower.connect()
      else this.#running.add(conversationId)
    }
  }

  /** The follower first hears what was kept for the conversation. Returns a function that ends it. */
  follow(conversationId: string, follower: Follower): () => void {
    this.#followers.set(conversationId, follower)
    const state = this.#kept.get(conversationId)
    this.#kept.delete(conversationId)
    if (state) follower.apply(state)
    if (this.#running.delete(conversationId)) follower.connect()
    return () => {
      if (this.#followers.get(conversationId) === follower) this.#followers.delete(conversationId)
    }
  }

  #tell(conversationId: string, state: AgentState): void {
    const follower = this.#followers.get(conversationId)
    if (follower) follower.apply(state)
    else this.#kept.set(conversationId, state)
  }
}

const IDLE: AgentState = { status: 'idle', seen: true, lastNotificationType: null }

export const agentReports = new AgentReports()
