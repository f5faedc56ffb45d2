import { randomUUID } from 'node:crypto'
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'

import { Refusal } from './refusal.ts'
import { type ColumnKind, columnsOf, type Table, TABLES } from './tables.ts'

export type Row = Record<string, unknown>

/** A part of an SQL statement with the values for its question marks. */
interface Condition {
  sql: string
  values: SQLInputValue[]
}

const COMPARISONS: Record<string, string> = { eq: '=', neq: '<>', gt: '>', gte: '>=', lt: '<', lte: '<=' }
/** Parameters of a query that are no filters. `columns` only repeats the names in the body. */
const NO_FILTERS = new Set(['select', 'order', 'limit', 'columns'])

/**
 * The rows of one table, as one account sees them. Queries are in the language of the client library. Changes need a
 * transaction around them, which their refusal rolls back.
 */
export class Rows {
  readonly table: string
  readonly #database: DatabaseSync
  readonly #accountId: string
  readonly #definition: Table
  readonly #columns: Map<string, ColumnKind>

  constructor(database: DatabaseSync, accountId: string, table: string) {
    const definition = Object.hasOwn(TABLES, table) ? TABLES[table] : undefined
    if (!definition) throw new Refusal(404, 'PGRST205', `Could not find the table 'public.${table}'`)
    this.table = table
    this.#database = database
    this.#accountId = accountId
    this.#definition = definition
    this.#columns = columnsOf(definition)
  }

  select(query: URLSearchParams): Row[] {
    const { sql, values } = this.#where(query)
    const limit = Number.parseInt(query.get('limit') ?? '', 10)
    const limited = Number.isNaN(limit) ? '' : `LIMIT ${limit}`
    return this.#all(`SELECT * FROM "${this.table}" WHERE ${sql} ${this.#order(query)} ${limited}`, values)
  }

  insert(bodies: Row[]): Row[] {
    const { owner, defaults = {} } = this.#definition
    return bodies.flatMap(body => {
      const { names, values } = this.#assignments({
        id: randomUUID(),
        created_at: new Date().toISOString(),
        ...(!owner.of && { [owner.column]: this.#accountId }),
        ...Object.fromEntries(Object.entries(defaults).map(([name, make]) => [name, make()])),
        ...body,
      })
      const marks = names.map(() => '?').join(', ')
      return this.#write(`INSERT INTO "${this.table}" (${names.join(', ')}) VALUES (${marks}) RETURNING *`, values)
    })
  }

  update(body: Row, query: URLSearchParams): Row[] {
    const { names, values } = this.#assignments(body)
    const where = this.#where(query)
    const changes = names.map(name => `${name} = ?`).join(', ')
    const statement = `UPDATE "${this.table}" SET ${changes} WHERE ${where.sql} RETURNING *`
    return this.#write(statement, [...values, ...where.values])
  }

  delete(query: URLSearchParams): Row[] {
    const { sql, values } = this.#where(query)
    return this.#all(`DELETE FROM "${this.table}" WHERE ${sql} RETURNING *`, values)
  }

  owns({ id }: Row): boolean {
    const { sql, values } = this.#owned()
    return this.#all(`SELECT * FROM "${this.table}" WHERE id = ? AND ${sql}`, [String(id), ...values]).length > 0
  }

  /** The wanted columns of rows, such as "id,name" or "*". */
  pick(rows: Row[], wanted: string): Row[] {
    if (wanted === '*') return rows
    const names = wanted.split(',')
    for (const name of names) this.#column(name)
    return rows.map(row => Object.fromEntries(names.map(name => [name, row[name]])))
  }

  #all(statement: string, values: SQLInputValue[]): Row[] {
    const rows = this.#database.prepare(statement).all(...values)
    return rows.map(row =>
      Object.fromEntries([...this.#columns].map(([name, kind]) => [name, fromStored(kind, row[name])])),
    )
  }

  #write(statement: string, values: SQLInputValue[]): Row[] {
    const written = explained(() => this.#all(statement, values))
    // Nobody may write a row that then belongs to somebody else.
    if (written.every(row => this.owns(row))) return written
    throw new Refusal(403, '42501', `new row violates row-level security policy for table "${this.table}"`)
  }

  #owned(): Condition {
    const { column, of } = this.#definition.owner
    if (!of) return { sql: `"${column}" = ?`, values: [this.#accountId] }
    const parent = new Rows(this.#database, this.#accountId, of).#owned()
    // The plus keeps SQLite from looking up all rows of the account by this column, only to sort them and return a few.
    return { sql: `+"${column}" IN (SELECT id FROM "${of}" WHERE ${parent.sql})`, values: parent.values }
  }

  #where(query: URLSearchParams): Condition {
    const filters = [...query].filter(([name]) => !NO_FILTERS.has(name))
    const all = [this.#owned(), ...filters.map(([name, filter]) => this.#filter(name, filter))]
    return { sql: all.map(({ sql }) => sql).join(' AND '), values: all.flatMap(({ values }) => values) }
  }

  /** `next_run_at=lte.2030-01-01T07:00:00.000Z` */
  #filter(name: string, filter: string): Condition {
    const column = this.#column(name)
    const [, operator = '', operand = ''] = /^(\w+)\.(.*)$/s.exec(filter) ?? []
    if (operator === 'is' && operand === 'null') return { sql: `${column} IS NULL`, values: [] }
    const comparison = COMPARISONS[operator]
    if (!comparison) throw new Refusal(400, 'PGRST100', `failed to parse filter (${filter})`)
    const value = this.#columns.get(name) === 'boolean' ? Number(operand === 'true') : operand
    return { sql: `${column} ${comparison} ?`, values: [value] }
  }

  /** `created_at.desc,name.asc` */
  #order(query: URLSearchParams): string {
    const parts = query.get('order')?.split(',') ?? []
    const columns = parts.map(part => {
      const [name = '', direction] = part.split('.')
      return `${this.#column(name)} ${direction === 'desc' ? 'DESC' : 'ASC'}`
    })
    return columns.length > 0 ? `ORDER BY ${columns.join(', ')}` : ''
  }

  /** The name in quotes. Only known names become a part of a statement. */
  #column(name: string): string {
    if (this.#columns.has(name)) return `"${name}"`
    throw new Refusal(400, '42703', `column ${this.table}.${name} does not exist`)
  }

  #assignments(row: Row): { names: string[]; values: SQLInputValue[] } {
    const entries = Object.entries(row)
    if (entries.length === 0) throw new Refusal(400, 'PGRST102', 'There is nothing to write')
    return {
      names: entries.map(([name]) => this.#column(name)),
      values: entries.map(([name, value]) => this.#toStored(name, value)),
    }
  }

  #toStored(name: string, value: unknown): SQLInputValue {
    if (value === null) return null
    const kind = this.#columns.get(name)
    if (kind === 'json') return JSON.stringify(value)
    if (kind === 'boolean' && typeof value === 'boolean') return Number(value)
    if (kind === 'text' && typeof value === 'string') return value
    throw new Refusal(400, '22P02', `column ${this.table}.${name} cannot have this value`)
  }
}

function fromStored(kind: ColumnKind, value: unknown): unknown {
  if (value === null) return null
  if (kind === 'json') return JSON.parse(value as string)
  return kind === 'boolean' ? value === 1 : value
}

/** Says why SQLite has refused to write a row. */
function explained<T>(write: () => T): T {
  try {
    return write()
  } catch (error) {
    const { message } = error as Error
    if (message.startsWith('UNIQUE')) {
      throw new Refusal(409, '23505', 'duplicate key value violates unique constraint')
    }
    if (/^(FOREIGN KEY|NOT NULL)/.test(message)) {
      throw new Refusal(409, '23503', 'The row that this one belongs to does not exist')
    }
    throw error
  }
}
