import { sqlite } from '../db/index.ts'
import { KV } from '../kv/index.ts'

const snapshots = new KV('view-state')

/** The window's own state, kept for the next start. Only the window knows what is in a snapshot. */
export const viewStateService = {
  /** `key` is `navigation`, `sidebar`, `project:<id>` or `task:<id>`. */
  save(key: string, snapshot: unknown): void {
    snapshots.set(key, snapshot)
  },
  get: (key: string): unknown => snapshots.get(key),
  getAll: (): Record<string, unknown> => snapshots.getAll(),
  del: (key: string): void => snapshots.del(key),
  reset: (): void => snapshots.clear(),

  /** Deletes the views of tasks and projects that no longer exist. */
  pruneOrphans(): void {
    for (const [kind, table] of [
      ['task', 'tasks'],
      ['project', 'projects'],
    ]) {
      const prefix = `view-state:${kind}:`
      sqlite()
        .prepare(`DELETE FROM kv WHERE substr(key, 1, ?) = ? AND substr(key, ?) NOT IN (SELECT id FROM ${table})`)
        .run(prefix.length, prefix, prefix.length + 1)
    }
  },
}
