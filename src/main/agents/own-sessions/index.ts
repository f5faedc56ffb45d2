import { agentStates } from '../agent-states/index.ts'
import { OwnSessions } from './own-sessions.ts'

export type { OwnSession, OwnSessions } from './own-sessions.ts'

export const ownSessions = new OwnSessions(agentStates)
