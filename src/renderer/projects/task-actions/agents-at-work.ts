import { warnOfEndedAgents } from '#shared/agents-at-work.ts'

import { getTaskStore } from '../../stores/app-state/index.ts'
import { asProvisioned } from '../../stores/tasks/index.ts'

/** Says how many agents would be ended in the middle of their work with these tasks. Returns no text if there are none. */
export function describeAgentsAtWork(projectId: string, taskIds: Iterable<string>): string[] {
  const counts = [...taskIds].map(id => asProvisioned(getTaskStore(projectId, id))?.conversations.atWork ?? 0)
  const count = counts.reduce((sum, each) => sum + each, 0)
  return count === 0 ? [] : [warnOfEndedAgents(count)]
}
