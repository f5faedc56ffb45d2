import type { Conversation } from '#shared/conversations.ts'
import { agentBeganAnewChannel, conversationCreatedChannel } from '#shared/events.ts'
import type { Project } from '#shared/projects.ts'
import type { LiveTask } from '#shared/tasks.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { toast } from '../../core/toast/index.ts'
import { agentStates } from '../conversations/index.ts'
import { followDevServers, recallDevServers } from '../terminals/index.ts'

/** Follows agents and development servers. Call this once, when the window starts. */
export function followLiveTasks(): void {
  agentStates.start()
  followDevServers()
  events.on(agentBeganAnewChannel, ({ message }) => toast({ title: 'New session', description: message }))
}

/** Calls back when the main process has started an agent by itself, for which it has made the task live. */
export function onAgentStarted(callback: (conversation: Conversation) => Promise<void>): void {
  events.on(conversationCreatedChannel, ({ conversation }) => {
    callback(conversation).catch((error: unknown) => {
      // The task itself shows why.
      log.warn('Failed to show an agent that has started', { taskId: conversation.taskId, error: String(error) })
    })
  })
}

/** The last task that is being restored on each machine, so that a slow host does not delay the others. */
const last = new Map<string, Promise<void>>()

/**
 * Restores the tasks of an open project that were live before the window started, because the window was reloaded or
 * tmux kept their agents running. They are provisioned one after another, because each starts a dozen programs, during
 * which all terminals are slow.
 */
export async function recallLiveTasks(project: Project, provision: (task: LiveTask) => Promise<void>): Promise<void> {
  const tasks = await rpc.tasks.getLiveTasks(project.id)
  recallDevServers(tasks.flatMap(({ devServers }) => devServers))
  const machine = (project.type === 'ssh' && project.connectionId) || 'here'
  for (const task of tasks) {
    const before = last.get(machine) ?? Promise.resolve()
    const done = before.then(() => provision(task))
    // The task itself shows why it could not be restored.
    last.set(
      machine,
      done.catch(() => {}),
    )
  }
}
