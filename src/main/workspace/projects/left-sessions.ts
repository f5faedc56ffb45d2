import type { Project } from '#shared/projects.ts'
import { makePtySessionId } from '#shared/pty-session-id.ts'

import { agentStates } from '../../agents/agent-states/index.ts'
import {
  killTmuxSession,
  listRecentTmuxSessions,
  makeTmuxSessionName,
  readTmuxPid,
} from '../../agents/programs/index.ts'
import { isShellBusy } from '../../agents/terminals/index.ts'
import { all, db } from '../../core/db/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import type { ProjectSettingsProvider } from '../project-config/index.ts'
import { openMachine, type WorkspaceType } from '../workspaces/index.ts'

/**
 * Ends what tmux has kept and nobody needs: the scripts of workspaces, which start again with their tasks, and what is at
 * rest if the project no longer uses tmux. That goes on without tmux when somebody looks at it.
 */
export async function endLeftSessions(
  { id }: Project,
  type: WorkspaceType,
  settings: ProjectSettingsProvider,
): Promise<void> {
  const machine = openMachine(type)
  // Many projects open together at the start, and then share one list.
  const left = await listRecentTmuxSessions(machine, `${id}:`)
  if (left.length === 0) return
  const scripts = makePtySessionId(id, `${type.kind}:${id}`, '')
  const isNeeded = (await mayUseTmux(settings)) ? async () => true : findWork(machine, id)
  const endUnlessNeeded = async (sessionId: string) => {
    const name = makeTmuxSessionName(sessionId)
    if (sessionId.startsWith(scripts) || !(await isNeeded(sessionId))) await killTmuxSession(machine, name)
  }
  await Promise.all(left.map(endUnlessNeeded))
}

/** An old branch may not have the file with the settings, and malformed ones tell nothing. */
async function mayUseTmux(settings: ProjectSettingsProvider): Promise<boolean> {
  try {
    return (await settings.getValid({ tmux: true })).tmux === true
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
