import { observable, runInAction, type ObservableMap } from 'mobx'

import {
  IDLE,
  isInUse,
  shownStatus,
  stateAfter,
  type AgentHappening,
  type AgentState,
  type ConversationState,
  type Sent,
  type ShownAgentStatus,
} from '#shared/agent-state.ts'
import { agentEventChannel, agentStateChangedChannel } from '#shared/events.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { soundPlayer } from './sound-player.ts'

/** Most urgent first. */
const PRIORITY = ['awaiting-input', 'working', 'error', 'interrupted', 'completed'] as const

/** Returns the status that represents several agents together. */
export function mostUrgentStatus(statuses: Iterable<ShownAgentStatus | null>): ShownAgentStatus | null {
  const all = new Set(statuses)
  return PRIORITY.find(status => all.has(status)) ?? null
}

/** What the agents of all tasks are doing, including tasks that are not live. The main process decides it. */
class AgentStates {
  /** By task and conversation, without those agents of which there is nothing to tell. */
  readonly #tasks = observable.map<string, ObservableMap<string, AgentState>>({}, { deep: false })

  /** Call this once, when the window starts. */
  start(): void {
    events.on(agentStateChangedChannel, change => this.#set(change))
    events.on(agentEventChannel, ({ call, appFocused }) => {
      if (call) void soundPlayer.play(call, appFocused)
    })
    rpc.conversations.getAgentStates().then(
      states => runInAction(() => states.forEach(state => this.#set(state))),
      (error: unknown) => log.error('Failed to load what the agents are doing', error),
    )
  }

  get(taskId: string, conversationId: string): AgentState {
    return this.#tasks.get(taskId)?.get(conversationId) ?? IDLE
  }

  taskStatus(taskId: string): ShownAgentStatus | null {
    return mostUrgentStatus(this.#of(taskId).map(shownStatus))
  }

  /**
   * The number of the task's agents that are in the middle of something, or run commands in the background. They may run
   * in tmux while the task is not live.
   */
  inUse(taskId: string): number {
    return this.#of(taskId).filter(isInUse).length
  }

  /** Whether an agent of the task has done something that the person has not looked at yet. */
  hasNews(taskId: string): boolean {
    return this.#of(taskId).some(({ seen }) => !seen)
  }

  /** Tells the main process. The change is shown at once, and replaced if the main process knows better. */
  note(taskId: string, conversationId: string, ...news: [happening: AgentHappening, sent?: Sent]): void {
    const state = stateAfter(this.get(taskId, conversationId), news[0])
    this.#set({ taskId, conversationId, state })
    rpc.conversations.noteAgentState(conversationId, ...news).catch(() => {})
  }

  #of(taskId: string): AgentState[] {
    return [...(this.#tasks.get(taskId)?.values() ?? [])]
  }

  #set({ taskId, conversationId, state }: ConversationState): void {
    runInAction(() => {
      const ofTask = this.#tasks.get(taskId) ?? observable.map<string, AgentState>({}, { deep: false })
      if (state.status === 'idle' && !state.isTold && !state.runsCommands) ofTask.delete(conversationId)
      else ofTask.set(conversationId, state)
      this.#tasks.set(taskId, ofTask)
    })
  }
}

export const agentStates = new AgentStates()
