import { db, first, run, transaction } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'

/** A JSON value that the library keeps in the table of settings, such as the list of repositories with skills. */
export class StoredValue<T> {
  readonly #key: string
  readonly #isValid: (value: unknown) => value is T
  readonly #empty: () => T

  constructor(key: string, isValid: (value: unknown) => value is T, empty: () => T) {
    this.#key = key
    this.#isValid = isValid
    this.#empty = empty
  }

  /** Returns the empty value if none is stored, or if the stored text cannot be read. */
  get(): T {
    return this.#parse(this.#readText()) ?? this.#empty()
  }

  /** Nothing else runs between reading and writing, so that changes made at the same time all count. */
  change(update: (value: T) => T): void {
    transaction(() => {
      const text = this.#readText()
      const value = this.#parse(text)
      if (text !== undefined && value === undefined) this.#keep(text)
      this.#write(this.#key, JSON.stringify(update(value ?? this.#empty())))
    })
  }

  /** Somebody may want to repair the text. */
  #keep(text: string): void {
    const copy = `${this.#key}:unreadable:${new Date().toISOString()}`
    log.warn(`The setting "${this.#key}" cannot be read and starts anew. Its text is kept as "${copy}".`)
    this.#write(copy, text)
  }

  #readText(): string | undefined {
    return first(db.selectFrom('app_settings').select('value').where('key', '=', this.#key))?.value
  }

  #parse(text: string | undefined): T | undefined {
    try {
      const value: unknown = text && JSON.parse(text)
      return this.#isValid(value) ? value : undefined
    } catch {
      return undefined
    }
  }

  #write(key: string, value: string): void {
    run(
      db
        .insertInto('app_settings')
        .values({ key, value })
        .onConflict(row => row.column('key').doUpdateSet({ value })),
    )
  }
}
