import { agentStates } from '../agent-states/index.ts'
import { OwnSessions } from './own-sessions.ts'

export { findContinuation, type Continuation, type OwnSession } from './continuation.ts'
export { UNSTARTED, type OwnSessions } from './own-sessions.ts'

export const ownSessions = new OwnSessions(agentStates)
