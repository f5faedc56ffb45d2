import type { Project } from '#shared/projects.ts'
import { makePtySessionId } from '#shared/pty-session-id.ts'

import { agentStates } from '../../agents/agent-states/index.ts'
import { listRecentTmuxSessions, makeTmuxSessionName, readTmuxPid } from '../../agents/programs/index.ts'
import { isShellBusy } from '../../agents/terminals/index.ts'
import { all, db } from '../../core/db/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import type { ProjectSettingsProvider } from '../project-config/index.ts'
import { openMachine, type WorkspaceType } from '../workspaces/index.ts'

/**
 * Finds what tmux has kept and nobody needs: the scripts of workspaces, which start again with their tasks, and what is
 * at rest if the project no longer uses tmux. That goes on without tmux when somebody looks at it.
 */
export async function findLeftSessions(
  { id }: Project,
  type: WorkspaceType,
  settings: ProjectSettingsProvider,
): Promise<string[]> {
  const machine = openMachine(type)
  // Many projects open together at the start, and then share one list.
  const [left, isUsed] = await Promise.all([listRecentTmuxSessions(machine, `${id}:`), mayUseTmux(settings)])
  const scripts = makePtySessionId(id, `${type.kind}:${id}`, '')
  const isNeeded = isUsed || left.length === 0 ? async () => true : findWork(machine, id)
  const isLeft = await Promise.all(left.map(async session => session.startsWith(scripts) || !(await isNeeded(session))))
  return left.filter((_, index) => isLeft[index])
}

/** An old branch may not have the file with the settings, and malformed ones tell nothing. */
async function mayUseTmux(settings: ProjectSettingsProvider): Promise<boolean> {
  try {
    const found = await settings.getValid()
    return !found || found.tmux === true
  } catch {
    return true
  }
}

/** Returns a function that tells whether an agent or a terminal of the project would lose something at its end. */
function findWork(machine: IExecutionContext, projectId: string): (sessionId: string) => Promise<boolean> {
  const agents = new Set(agentStates.listInUse())
  const stored = all(db.selectFrom('terminals').select('id').where('project_id', '=', projectId))
  const terminals = new Set(stored.map(({ id }) => id))
  return async sessionId => {
    const leaf = sessionId.slice(sessionId.lastIndexOf(':') + 1)
    if (!terminals.has(leaf)) return agents.has(leaf)
    try {
      return await isShellBusy(machine, await readTmuxPid(machine, makeTmuxSessionName(sessionId)))
    } catch {
      return true
    }
  }
}
