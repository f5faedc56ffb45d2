import type { DatabaseSync } from 'node:sqlite'

/**
 * Does what the foreign keys would have done while they were off. Returns how many rows of each table it has deleted or
 * detached.
 */
export function removeOrphans(database: DatabaseSync): Map<string, number> {
  const counts = new Map<string, number>()
  // Deleting a row can leave others without a parent.
  for (;;) {
    const orphans = database.prepare('PRAGMA main.foreign_key_check').all()
    if (orphans.length === 0) return counts
    for (const { table, rowid, fkid } of orphans) {
      const name = String(table)
      const key = database.prepare('SELECT "from", on_delete FROM pragma_foreign_key_list(?) WHERE id = ?')
      const { from, on_delete } = key.get(table!, fkid!)!
      const change =
        on_delete === 'SET NULL' ? `UPDATE "${name}" SET "${String(from)}" = NULL` : `DELETE FROM "${name}"`
      database.prepare(`${change} WHERE rowid = ?`).run(rowid!)
      counts.set(name, (counts.get(name) ?? 0) + 1)
    }
  }
}
