import { rpc } from '../../core/rpc/index.ts'
import { agentReports } from '../conversations/index.ts'
import { followDevServers, recallDevServers } from '../dev-servers/index.ts'

/** Hears what agents and development servers say, from the window's start on. */
export function followLiveTasks(): void {
  agentReports.start()
  followDevServers()
}

/**
 * The tasks of an open project that lived before this window did: it was reloaded, or tmux kept their agents. Once they
 * are provisioned, their agents that run are heard again, and what those waited for is known.
 */
export async function recallLiveTasks(projectId: string): Promise<string[]> {
  const tasks = await rpc.tasks.getLiveTasks(projectId)
  agentReports.recall(tasks.flatMap(({ agents }) => agents))
  recallDevServers(tasks.flatMap(({ devServers }) => devServers))
  return tasks.map(({ taskId }) => taskId)
}
