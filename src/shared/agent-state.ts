import { getProvider } from './agent-catalog/index.ts'
import type { AgentEvent } from './events.ts'

/** "interrupted" means that the agent was cut off at its work, for example by the end of the program. */
export const AGENT_STATUSES = ['idle', 'working', 'awaiting-input', 'completed', 'error', 'interrupted'] as const
export type AgentStatus = (typeof AGENT_STATUSES)[number]

/** Notifications with which an agent asks for something. "idle_prompt" only says that it has nothing to do. */
export const ATTENTION_NOTIFICATION_TYPES = ['permission_prompt', 'elicitation_dialog'] as const
type AttentionNotificationType = (typeof ATTENTION_NOTIFICATION_TYPES)[number]

function isAttentionNotification(type: string | undefined): type is AttentionNotificationType {
  return (ATTENTION_NOTIFICATION_TYPES as readonly unknown[]).includes(type)
}

export interface AgentState {
  status: AgentStatus
  /** Whether the person has looked at the conversation since the agent entered this state. */
  seen: boolean
  /** What the agent asks for while its status is "awaiting-input". */
  lastNotificationType: AttentionNotificationType | null
  /** The question was not reported by a hook, but guessed from the agent's output. */
  isGuess: boolean
  /** Something was sent to the agent that may or may not have given it something to do, such as "yes". */
  mayWork: boolean
}

export const IDLE: AgentState = {
  status: 'idle',
  seen: true,
  lastNotificationType: null,
  isGuess: false,
  mayWork: false,
}
const WORKING: AgentState = { ...IDLE, status: 'working' }

/** Whether the agent is in the middle of something. */
export function isAtWork({ status }: Pick<AgentState, 'status'>): boolean {
  return status === 'working' || status === 'awaiting-input'
}

/** Returns a state that the person should hear of. */
function news(status: AgentStatus): AgentState {
  return { ...IDLE, status, seen: false }
}

export interface ConversationState {
  conversationId: string
  taskId: string
  state: AgentState
}

/** Everything that changes an agent's state, apart from its own reports. */
export type AgentHappening =
  /** It was given something to do. */
  | 'prompted'
  /** The person has sent something else, such as a command or a short answer. */
  | 'submitted'
  /** The person has pressed a key that answers a question, if there is one. */
  | 'answered'
  /** The person has pressed Escape. */
  | 'stopped'
  /** The person has looked at the conversation. */
  | 'seen'
  /** Its process has ended in order. */
  | 'exited'
  | 'crashed'
  /** Something else than the agent or the person has ended its process. */
  | 'cut-off'

/** Returns `state` itself if nothing changes. */
export function stateAfter(state: AgentState, happening: AgentHappening): AgentState {
  const { status, seen, mayWork } = state
  const isBusy = isAtWork(state)
  /** The state after the end of a process that was not busy. What was sent to it means nothing to the next one. */
  const atRest = () => (mayWork ? { ...state, mayWork: false } : state)
  switch (happening) {
    case 'prompted':
      return status === 'working' ? state : WORKING
    case 'submitted':
      if (isBusy) return stateAfter(state, 'prompted')
      if (status === 'interrupted') return { ...IDLE, mayWork: true }
      return mayWork ? state : { ...state, mayWork: true }
    case 'answered':
      return status === 'awaiting-input' ? WORKING : state
    case 'stopped':
      return isBusy || mayWork || status === 'interrupted' ? IDLE : state
    case 'seen':
      return seen ? state : { ...state, seen: true }
    case 'exited':
      return isBusy ? IDLE : atRest()
    case 'crashed':
      return isBusy ? news('error') : atRest()
    case 'cut-off':
      return isBusy ? news('interrupted') : atRest()
    default:
      return happening satisfies never
  }
}

/**
 * Returns the state that an agent's report leads to, or `state` itself if nothing changes. `hasHookSpoken` is false if
 * no hook of the agent has reported since the program started. A question is then from an earlier run, and somebody may
 * have answered it elsewhere, such as in tmux.
 */
export function stateAfterReport(
  state: AgentState,
  { type, source, providerId, payload }: Pick<AgentEvent, 'type' | 'source' | 'providerId' | 'payload'>,
  hasHookSpoken = true,
): AgentState {
  const { status, mayWork } = state
  const { notificationType } = payload
  const isGuess = source === 'classifier'
  const isAnswered = !hasHookSpoken && !isAttentionNotification(notificationType)
  const hadGuess = status === 'awaiting-input' && (state.isGuess || isAnswered)
  const mayBeAtWork = status === 'working' || hadGuess || mayWork
  // Hooks know better. And an agent that has nothing to do can neither finish nor fail.
  if (isGuess && (status === 'awaiting-input' ? !hadGuess : type !== 'notification' && !mayBeAtWork)) return state
  if (type === 'stop') return news('completed')
  if (type === 'error') return news('error')
  if (type !== 'notification') return state
  if (notificationType === 'idle_prompt') {
    // Most agents have no other way to say that they are done. The others have said it already, if they did something.
    const isRepeated = status !== 'working' && !isGuess && getProvider(providerId)?.hooksReportAll
    return mayBeAtWork && !isRepeated ? news('completed') : state
  }
  if (!isAttentionNotification(notificationType)) return state
  const question = { ...news('awaiting-input'), lastNotificationType: notificationType, isGuess }
  // The same question, which was guessed before the hook reported it.
  return hadGuess && !isGuess ? { ...question, seen: state.seen } : question
}

/** How the person's attention is called: by a sound, and by a notification of the system. */
export type AgentCall = 'needs_attention' | 'task_complete'

/** Returns the call for a report that has changed an agent's state, or undefined if nobody is called. */
export function callFor(before: AgentState, after: AgentState): AgentCall | undefined {
  if (before === after) return undefined
  if (after.status === 'completed') return 'task_complete'
  const isKnown = before.status === 'awaiting-input' && before.isGuess && !after.isGuess
  return after.status === 'awaiting-input' && !isKnown ? 'needs_attention' : undefined
}

export type ShownAgentStatus = Exclude<AgentStatus, 'idle'>

/** Returns the status that is shown beside an agent's name. Null if none is shown. */
export function shownStatus({ status, seen, isGuess }: AgentState): ShownAgentStatus | null {
  if (status === 'idle') return null
  // After the person has looked, only what the agent still does or waits for is shown. A guess may be wrong.
  const isOver = status === 'completed' || status === 'error' || isGuess
  return seen && isOver ? null : status
}
