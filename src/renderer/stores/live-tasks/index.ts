import type { Project } from '#shared/projects.ts'

import { rpc } from '../../core/rpc/index.ts'
import { agentReports } from '../conversations/index.ts'
import { followDevServers, recallDevServers } from '../terminals/index.ts'

/** Follows agents and development servers. Call this once, when the window starts. */
export function followLiveTasks(): void {
  agentReports.start()
  followDevServers()
}

/** The last task that is being restored on each machine, so that a slow host does not delay the others. */
const last = new Map<string, Promise<void>>()

/**
 * Restores the tasks of an open project that were live before the window started, because the window was reloaded or
 * tmux kept their agents running. The states of their agents are known at once. The tasks are provisioned one after
 * another, because each starts a dozen programs, during which all terminals are slow.
 */
export async function recallLiveTasks(project: Project, provision: (taskId: string) => Promise<void>): Promise<void> {
  const tasks = await rpc.tasks.getLiveTasks(project.id)
  agentReports.recall(tasks.flatMap(({ agents }) => agents))
  recallDevServers(tasks.flatMap(({ devServers }) => devServers))
  const machine = (project.type === 'ssh' && project.connectionId) || 'here'
  for (const { taskId } of tasks) {
    const before = last.get(machine) ?? Promise.resolve()
    const done = before.then(() => provision(taskId))
    // The task itself shows why it could not be restored.
    last.set(
      machine,
      done.catch(() => {}),
    )
  }
}
