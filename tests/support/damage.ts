import { closeSync, openSync, writeSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/**
 * Overwrites a page with rows of each of these tables or indexes: the second one, or the only one if there are no more.
 * Nobody else may have the database open.
 */
export function damageTables(file: string, ...names: string[]): void {
  const database = new DatabaseSync(file)
  const list = database.prepare("SELECT pageno FROM dbstat WHERE name = ? AND pagetype = 'leaf' ORDER BY path LIMIT 2")
  const pages = names.map(name => Number(list.all(name).at(-1)?.pageno))
  const size = Number(database.prepare('PRAGMA page_size').get()?.page_size)
  database.close()
  const opened = openSync(file, 'r+')
  for (const page of pages) writeSync(opened, Buffer.alloc(size, 7), 0, size, (page - 1) * size)
  closeSync(opened)
}
