import { BackgroundWrites } from '../background-writes/index.ts'
import { sqlite } from '../db/index.ts'
import { KV } from '../kv/index.ts'

const snapshots = new KV('view-state', { isImported: true })
const writes = new BackgroundWrites<unknown>((key, snapshot) => snapshots.setOrThrow(key, snapshot))

/** Begins the keys of what a person typed and has not used yet, such as a commit message. */
const TYPED = 'typed:'

function forget(key: string): void {
  writes.waiting.delete(key)
  snapshots.del(key)
}

/** The window's own state, kept for the next start. Only the window knows what is in a snapshot. */
export const viewStateService = {
  /**
   * `key` is `navigation`, `sidebar`, `project:<id>` or `task:<id>`, or one of these after `typed:`. Never waits for a
   * locked database, but stores the snapshot later.
   */
  save(key: string, snapshot: unknown): void {
    writes.set(key, snapshot)
  },

  get: (key: string): unknown => (writes.waiting.has(key) ? writes.waiting.get(key) : snapshots.get(key)),

  getAll: (): Record<string, unknown> => ({ ...snapshots.getAll(), ...Object.fromEntries(writes.waiting) }),

  /** Deletes a view, together with what was typed there. */
  del(key: string): void {
    forget(key)
    forget(TYPED + key)
  },

  /** Deletes all views, but nothing that was typed. */
  reset(): void {
    for (const key of Object.keys(viewStateService.getAll())) if (!key.startsWith(TYPED)) forget(key)
  },

  /** Deletes the views of tasks and projects that no longer exist. */
  pruneOrphans(): void {
    for (const [kind, table] of [
      ['task', 'tasks'],
      ['project', 'projects'],
    ]) {
      for (const prefix of [`view-state:${kind}:`, `view-state:${TYPED}${kind}:`]) {
        sqlite()
          .prepare(`DELETE FROM kv WHERE substr(key, 1, ?) = ? AND substr(key, ?) NOT IN (SELECT id FROM ${table})`)
          .run(prefix.length, prefix, prefix.length + 1)
      }
    }
  },
}
