import { errorMessage } from '#shared/error-message.ts'

import { renameTmuxSessions } from '../../agents/programs/index.ts'
import { log } from '../../core/log/index.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { portNotes } from './port-notes.ts'

const TMUX_TIMEOUT_MS = 3000

/**
 * Gives the tmux sessions of imported conversations the names by which these find their agents. What an earlier run of
 * the program has not finished is finished here.
 */
export async function renameLegacyTmuxSessions(): Promise<void> {
  const renames = portNotes.get('renames')
  if (!renames) return
  const ctx = new LocalExecutionContext()
  try {
    await renameTmuxSessions(ctx, renames, TMUX_TIMEOUT_MS)
    portNotes.del('renames')
  } catch (error) {
    const text = 'legacy-port: tmux does not answer. Agents that run in it are found after the next start.'
    log.warn(text, { error: errorMessage(error) })
  } finally {
    ctx.dispose()
  }
}
