import { makePtySessionId } from '#shared/pty-session-id.ts'

import { endUnseenSession } from '../../agents/sessions/index.ts'
import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { openMachine, type OpenProject } from '../workspaces/index.ts'

/**
 * Ends the programs of deleted conversations and terminals. If their task is not live or their host is unreachable,
 * tmux may still run them, and nobody would see them again.
 */
export class SessionRemovals {
  readonly #due = new KV<Record<string, { projectId: string }>>('session-removal')

  /** `id` is the conversation's or the terminal's. */
  remember(projectId: string, taskId: string, id: string): void {
    this.#due.set(makePtySessionId(projectId, taskId, id), { projectId })
  }

  /** Never throws. Programs that can't be ended now are tried again when the project opens next or its host is back. */
  async carryOut({ projectId, defaultWorkspaceType }: OpenProject): Promise<void> {
    const due = Object.entries(this.#due.getAll()).filter(([, removal]) => removal?.projectId === projectId)
    const machine = openMachine(defaultWorkspaceType)
    const end = async (sessionId: string) => {
      await endUnseenSession(machine, sessionId)
      this.#due.del(sessionId)
    }
    const report = (error: unknown) => log.warn('Failed to end a deleted session', { error: String(error) })
    await Promise.all(due.map(([sessionId]) => end(sessionId).catch(report)))
  }
}
