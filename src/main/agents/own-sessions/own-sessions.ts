import { BackgroundWrites } from '../../core/background-writes/index.ts'
import { all, db, first, run } from '../../core/db/index.ts'
import type { AgentStates } from '../agent-states/index.ts'

/** The session that an agent itself has stored for a conversation. */
export type OwnSession =
  /** The agent was not given anything to do yet. */
  | 'none'
  /** The last one in its folder, which most agents can continue. */
  | 'last'
  /** Another conversation has used the same agent in the same folder since. */
  | 'earlier'
  | { id: string }

/** An agent's id goes into its command line. */
const SAFE_ID = /^[^-\s][^\r\n\0]{0,1000}$/
const ID = 'id:'

interface Neighbour {
  id: string
  /** As it is stored. Null for a conversation that an earlier version has used last. */
  session: string | null
  usedAt: string
}

/**
 * Knows for each conversation which session its agent has to continue. Most agents can only continue their last one in a
 * folder, which belongs to only one of the conversations there.
 */
export class OwnSessions {
  readonly #writes = new BackgroundWrites<string>((id, session) => {
    run(db.updateTable('conversations').set({ agent_session: session }).where('id', '=', id))
  })

  /** When each agent has worked last, in milliseconds since 1970. Reports can come late. */
  readonly #workedAt = new Map<string, number>()

  constructor({ hooks }: Pick<AgentStates, 'hooks'>) {
    hooks.on('agent:addressed', conversationId => this.#noteWork(conversationId, Date.now()))
    hooks.on('agent:reported', ({ conversationId, timestamp, payload: { sessionId } }, isNews) => {
      if (isNews) this.#noteWork(conversationId, timestamp)
      if (sessionId !== undefined && SAFE_ID.test(sessionId)) this.#writes.set(conversationId, ID + sessionId)
    })
  }

  find(conversationId: string): OwnSession {
    const neighbours = this.#findNeighbours(conversationId)
    const session = neighbours.find(({ id }) => id === conversationId)?.session
    if (session?.startsWith(ID)) return { id: session.slice(ID.length) }
    if (session === 'none' || session === 'last' || session === 'earlier') return session
    const isTaken = neighbours.some(neighbour => neighbour.session === 'last')
    const [latest] = neighbours.filter(neighbour => neighbour.session === null)
    return latest?.id === conversationId && !isTaken ? 'last' : 'earlier'
  }

  /** Call this when an agent begins a session. */
  noteBeginning(conversationId: string): void {
    if (typeof this.find(conversationId) === 'string') this.#writes.set(conversationId, 'none')
  }

  #noteWork(conversationId: string, time: number): void {
    const neighbours = this.#findNeighbours(conversationId)
    if (neighbours.some(({ id }) => (this.#workedAt.get(id) ?? 0) > time)) return
    this.#workedAt.set(conversationId, time)
    for (const { id, session } of neighbours) {
      if (session?.startsWith(ID) || (session === 'none' && id !== conversationId)) continue
      const now = id === conversationId ? 'last' : 'earlier'
      if (session !== now) this.#writes.set(id, now)
    }
  }

  /** The conversations with the same agent in the same folder, the last used one first. */
  #findNeighbours(conversationId: string): Neighbour[] {
    const inTasks = db.selectFrom('conversations').innerJoin('tasks', 'tasks.id', 'conversations.task_id')
    const own = first(
      inTasks.select(['provider', 'task_id', 'workspace_id']).where('conversations.id', '=', conversationId),
    )
    if (!own) return []
    // Tasks in the same folder share a workspace.
    const isThere = inTasks.where(({ or, eb }) =>
      or([eb('task_id', '=', own.task_id), eb('workspace_id', '=', own.workspace_id)]),
    )
    const columns = [
      'conversations.id',
      'agent_session',
      'conversations.last_interacted_at',
      'conversations.updated_at',
    ] as const
    return all(isThere.select(columns).where('provider', '=', own.provider))
      .map(({ id, agent_session, last_interacted_at, updated_at }) => ({
        id,
        session: this.#writes.waiting.get(id) ?? agent_session,
        usedAt: last_interacted_at ?? updated_at,
      }))
      .toSorted((a, b) => b.usedAt.localeCompare(a.usedAt))
  }
}
