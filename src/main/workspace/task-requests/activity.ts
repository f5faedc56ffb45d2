import { makePtySessionId } from '#shared/pty-session-id.ts'

import { ptySessionRegistry } from '../../agents/pty/index.ts'
import { findTask, taskManager } from '../tasks/index.ts'
import { resolveWorkspace } from '../workspaces/index.ts'
import { getTerminalsForTask } from './terminals.ts'

/**
 * Those of these live tasks that somebody would miss: one of their sessions has printed something since then or holds
 * text that was typed and not sent, or a program runs in one of their terminals. What an agent is doing is not asked.
 */
export async function findTasksInUse(taskIds: string[], since: number): Promise<string[]> {
  const answers = await Promise.all(taskIds.map(taskId => isInUse(taskId, since)))
  return taskIds.filter((_, index) => answers[index])
}

async function isInUse(taskId: string, since: number): Promise<boolean> {
  const projectId = findTask(taskId)?.projectId
  const terminals = taskManager.getTask(taskId)?.terminals
  const workspace = resolveWorkspace('', taskManager.getWorkspaceId(taskId) ?? '')
  if (projectId === undefined || !terminals || !workspace) return false

  const sessions = [taskId, workspace.id].flatMap(scopeId =>
    ptySessionRegistry.getActivity(makePtySessionId(projectId, scopeId, '')),
  )
  if (sessions.some(({ printedAt, unsent }) => printedAt >= since || unsent > 0)) return true
  if ((await workspace.lifecycleService.getRunningTerminals()).length > 0) return true

  const shells = getTerminalsForTask(projectId, taskId).map(async ({ id }) => {
    const session = sessions.find(({ sessionId }) => sessionId === makePtySessionId(projectId, taskId, id))
    // Where nobody can tell, what was typed there may still run.
    return session !== undefined && ((await terminals.isBusy(id)) ?? session.wasTypedInto)
  })
  return (await Promise.all(shells)).includes(true)
}
