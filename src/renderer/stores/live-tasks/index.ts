import type { Project } from '#shared/projects.ts'

import { rpc } from '../../core/rpc/index.ts'
import { agentReports } from '../conversations/index.ts'
import { followDevServers, recallDevServers } from '../dev-servers/index.ts'

/** Hears what agents and development servers say, from the window's start on. */
export function followLiveTasks(): void {
  agentReports.start()
  followDevServers()
}

/** The last task that is being brought back on each machine. A slow host holds up no other. */
const last = new Map<string, Promise<void>>()

/**
 * Brings back the tasks of an open project that lived before this window did: it was reloaded, or tmux kept their
 * agents. What those waited for is known at once, and they are heard again as soon as `provision` is done. One follows
 * the other: for each folder a dozen programs are started, and all terminals wait while that is done.
 */
export async function recallLiveTasks(project: Project, provision: (taskId: string) => Promise<void>): Promise<void> {
  const tasks = await rpc.tasks.getLiveTasks(project.id)
  agentReports.recall(tasks.flatMap(({ agents }) => agents))
  recallDevServers(tasks.flatMap(({ devServers }) => devServers))
  const machine = (project.type === 'ssh' && project.connectionId) || 'here'
  for (const { taskId } of tasks) {
    const before = last.get(machine) ?? Promise.resolve()
    const done = before.then(() => provision(taskId))
    // The task says itself why it could not be brought back.
    last.set(
      machine,
      done.catch(() => {}),
    )
  }
}
