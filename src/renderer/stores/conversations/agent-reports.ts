import { stateAfter, type AgentState } from '#shared/agent-state.ts'
import { agentEventChannel, agentSessionExitedChannel } from '#shared/events.ts'
import type { LiveTask } from '#shared/tasks.ts'

import { events } from '../../core/rpc/index.ts'
import { soundPlayer } from './sound-player.ts'

/** Receives the reports about one agent. */
interface Follower {
  apply(state: AgentState): void
  /** The agent's process has exited. */
  clearWorking(): void
  connect(): void
}

/**
 * Receives the reports of all agents from the start of the window. An agent may ask or finish before its conversation
 * has loaded, so its last state is kept until then.
 */
class AgentReports {
  readonly #followers = new Map<string, Follower>()
  readonly #kept = new Map<string, AgentState>()
  /**
   * Agents that were running before the window started. Their conversations must connect to their terminals, or the
   * window would miss their questions.
   */
  readonly #running = new Set<string>()

  /** Call this once, when the window starts. */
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

  /** Applies the states that the main process has kept from before the window started. */
  recall(agents: LiveTask['agents']): void {
    for (const { conversationId, state, isRunning } of agents) {
      if (state) this.#tell(conversationId, state)
      if (!isRunning) continue
      const follower = this.#followers.get(conversationId)
      if (follower) follower.connect()
      else this.#running.add(conversationId)
    }
  }

  /**
   * Subscribes to a conversation's agent. The follower gets the kept state first. Returns a function that unsubscribes.
   */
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
