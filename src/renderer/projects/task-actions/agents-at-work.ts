import { getTaskStore } from '../../stores/app-state/index.ts'
import { asProvisioned } from '../../stores/tasks/index.ts'

/** Says how many agents would be ended in the middle of their work with these tasks. Returns no text if there are none. */
export function describeAgentsAtWork(projectId: string, taskIds: Iterable<string>): string[] {
  const agents = [...taskIds].flatMap(taskId => [
    ...(asProvisioned(getTaskStore(projectId, taskId))?.conversations.conversations.values() ?? []),
  ])
  const count = agents.filter(({ status }) => status === 'working').length
  if (count === 0) return []
  return [count === 1 ? 'An agent is at work and will be ended.' : `${count} agents are at work and will be ended.`]
}
