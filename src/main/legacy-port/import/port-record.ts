import { randomUUID } from 'node:crypto'

import { errorMessage } from '#shared/error-message.ts'

import { type NewRow, type Schema, sqlite } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'

type PortedTable = 'ssh_connections' | 'projects' | 'tasks' | 'conversations'

/** What became of the rows of one older table. The other counters add up to `considered`. */
export interface PortSummary {
  table: PortedTable
  considered: number
  inserted: number
  /** The row is there already, or the person's choices exclude it. */
  skippedDedup: number
  /** The row lacks something that is needed. */
  skippedInvalid: number
  /** The row's parent was not imported, or the database refused it. */
  skippedError: number
}

export function createPortSummary(table: PortedTable, considered: number): PortSummary {
  return { table, considered, inserted: 0, skippedDedup: 0, skippedInvalid: 0, skippedError: 0 }
}

export function logSummary({ table, considered, inserted, ...skipped }: PortSummary): void {
  const { skippedDedup, skippedInvalid, skippedError } = skipped
  const counts = `considered=${considered}, inserted=${inserted}, skipped_dedup=${skippedDedup}`
  log.info(`legacy-port: ${table}: ${counts}, skipped_invalid=${skippedInvalid}, skipped_error=${skippedError}`)
}

/** The current id for each older one. */
export interface RemapTables {
  sshConnectionId: Map<string, string>
  projectId: Map<string, string>
  taskId: Map<string, string>
}

export function createRemapTables(): RemapTables {
  return { sshConnectionId: new Map(), projectId: new Map(), taskId: new Map() }
}

const SQLITE_CONSTRAINT = 19

/** Inserts the rows of one table during an import. */
export class Inserter<Table extends PortedTable> {
  readonly summary: PortSummary
  readonly existingIds: Set<string>
  readonly #table: Table
  readonly #insert: (row: NewRow<Table>) => void

  constructor(table: Table, columns: readonly (keyof Schema[Table] & string)[], considered: number) {
    this.#table = table
    this.summary = createPortSummary(table, considered)
    this.existingIds = new Set(
      sqlite()
        .prepare(`SELECT id FROM ${table}`)
        .all()
        .map(({ id }) => String(id)),
    )
    const values = columns.map(column => `:${column}`)
    const statement = sqlite().prepare(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${values.join(', ')})`)
    this.#insert = row => void statement.run(row as Record<string, string | number | null>)
  }

  /**
   * The row keeps its id, by which other data knows it, unless another row has it. Returns the id, or undefined if the
   * database refuses the row.
   */
  insert(row: NewRow<Table> & { id: string }): string | undefined {
    const id = this.existingIds.has(row.id) ? randomUUID() : row.id
    try {
      this.#insert({ ...row, id })
    } catch (error) {
      // After other errors, such as a full disk, the transaction may have ended.
      if ((Number((error as { errcode?: number }).errcode) & 0xff) !== SQLITE_CONSTRAINT) throw error
      log.warn(`legacy-port: ${this.#table}: failed to insert row`, { legacyId: row.id, error: errorMessage(error) })
      this.summary.skippedError++
      return undefined
    }
    this.existingIds.add(id)
    this.summary.inserted++
    return id
  }
}
