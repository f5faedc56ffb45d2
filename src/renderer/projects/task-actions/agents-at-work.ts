import { warnOfEndedAgents } from '#shared/agents-at-work.ts'

import { agentStates } from '../../stores/conversations/index.ts'

/** Says how many agents would be ended in the middle of their work with these tasks. Returns no text if there are none. */
export function describeAgentsAtWork(taskIds: Iterable<string>): string[] {
  const count = [...taskIds].reduce((sum, id) => sum + agentStates.atWork(id), 0)
  return count === 0 ? [] : [warnOfEndedAgents(count)]
}
