import { all, db, first, run } from '../db/index.ts'
import { log } from '../log/index.ts'

interface Options {
  /** The values describe data that an import replaces, and are deleted with it. Without this, they survive an import. */
  isImported?: boolean
}

const imported = new Set<Pick<KV, 'clearOrThrow'>>()

/** JSON values that one service keeps under keys of its own, such as `new KV<{ lastSync: number }>('pr')`. */
export class KV<Values extends object = Record<string, unknown>> {
  readonly #namespace: string

  constructor(namespace: string, { isImported = false }: Options = {}) {
    this.#namespace = namespace
    if (isImported) imported.add(this)
  }

  get<K extends keyof Values & string>(key: K): Values[K] | null {
    const row = first(db.selectFrom('kv').select('value').where('key', '=', this.#rowKey(key)))
    return row ? ((parse(row.value) ?? null) as Values[K] | null) : null
  }

  /** Only logs a failure, so use it for values that may be lost, and `setOrThrow` for what a person typed. */
  set<K extends keyof Values & string>(key: K, value: Values[K]): void {
    try {
      this.setOrThrow(key, value)
    } catch (error) {
      log.error('Failed to set KV', { key, error })
    }
  }

  setOrThrow<K extends keyof Values & string>(key: K, value: Values[K]): void {
    const stored = { value: JSON.stringify(value), updated_at: Date.now() }
    run(
      db
        .insertInto('kv')
        .values({ key: this.#rowKey(key), ...stored })
        .onConflict(row => row.column('key').doUpdateSet(stored)),
    )
  }

  delOrThrow(key: keyof Values & string): void {
    run(db.deleteFrom('kv').where('key', '=', this.#rowKey(key)))
  }

  del(key: keyof Values & string): void {
    try {
      this.delOrThrow(key)
    } catch (error) {
      log.error('Failed to delete KV', { key, error })
    }
  }

  clearOrThrow(): void {
    run(db.deleteFrom('kv').where('key', '>=', this.#rowKey('')).where('key', '<', this.#end))
  }

  clear(): void {
    try {
      this.clearOrThrow()
    } catch (error) {
      log.error('Failed to clear KV', { namespace: this.#namespace, error })
    }
  }

  getAll(): Partial<Values> {
    const start = this.#rowKey('')
    const rows = all(
      db.selectFrom('kv').select(['key', 'value']).where('key', '>=', start).where('key', '<', this.#end),
    )
    const entries = rows.map(row => [row.key.slice(start.length), parse(row.value)] as const)
    return Object.fromEntries(entries.filter(([, value]) => value !== undefined)) as Partial<Values>
  }

  #rowKey(key: string): string {
    return `${this.#namespace}:${key}`
  }

  /** An upper bound for the namespace's keys: ";" is the character after ":". */
  get #end(): string {
    return `${this.#namespace};`
  }
}

/** Call this before an import, for every `KV` with `isImported`. */
export function clearValuesOfImportedData(): void {
  for (const kv of imported) kv.clearOrThrow()
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
