import { warnOfEndedAgents, warnOfEndedPrograms } from '#shared/agents-at-work.ts'

import { rpc } from '../../core/rpc/index.ts'
import { agentStates } from '../../stores/conversations/index.ts'

/** Says which agents and programs would be ended in the middle of their work with these tasks. */
export async function describeWorkToEnd(tasks: Iterable<string>): Promise<string[]> {
  const taskIds = [...tasks]
  const agents = taskIds.reduce((sum, id) => sum + agentStates.inUse(id), 0)
  // Without an answer there is nothing to tell.
  const terminals = taskIds.length === 0 ? [] : await rpc.tasks.findBusyTerminals(taskIds).catch(() => [])
  return [
    ...(agents === 0 ? [] : [warnOfEndedAgents(agents)]),
    ...(terminals.length === 0 ? [] : [warnOfEndedPrograms(terminals)]),
  ]
}
