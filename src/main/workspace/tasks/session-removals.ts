import { makePtySessionId } from '#shared/pty-session-id.ts'

import { endUnseenSession } from '../../agents/programs/index.ts'
import { all, db, run } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { openMachine, type OpenProject } from '../workspaces/index.ts'

/**
 * Ends the programs of deleted conversations and terminals. If their task is not live or their host is unreachable,
 * tmux may still run them, and nobody would see them again.
 */
export class SessionRemovals {
  /** `id` is the conversation's or the terminal's. */
  remember(projectId: string, taskId: string, id: string): void {
    const session_id = makePtySessionId(projectId, taskId, id)
    const removal = db.insertInto('session_removals').values({ session_id, project_id: projectId })
    run(removal.onConflict(row => row.doNothing()))
  }

  /** Never throws. Programs that can't be ended now are tried again when the project opens next or its host is back. */
  async carryOut({ projectId, defaultWorkspaceType }: OpenProject): Promise<void> {
    const due = all(db.selectFrom('session_removals').select('session_id').where('project_id', '=', projectId))
    const machine = openMachine(defaultWorkspaceType)
    const end = async (sessionId: string) => {
      await endUnseenSession(machine, sessionId)
      run(db.deleteFrom('session_removals').where('session_id', '=', sessionId))
    }
    const report = (error: unknown) => log.warn('Failed to end a deleted session', { error: String(error) })
    await Promise.all(due.map(({ session_id }) => end(session_id).catch(report)))
  }
}
