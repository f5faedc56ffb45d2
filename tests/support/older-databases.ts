import { readFileSync } from 'node:fs'
import { closeSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const MIGRATIONS = join(import.meta.dirname, '../../migrations')
const LAST_MIGRATION_OF_PREVIOUS_VERSION = 11

/** A database of the previous version, with these rows. Their times are filled in by the tables. */
export function makePreviousDatabase(userData: string, rows: string): void {
  const database = new DatabaseSync(join(userData, 'tolvan3.db'), { enableForeignKeyConstraints: false })
  database.exec(`PRAGMA journal_mode = WAL;
    CREATE TABLE __drizzle_migrations (id INTEGER PRIMARY KEY AUTOINCREMENT, hash text NOT NULL, created_at numeric)`)
  const journal = JSON.parse(readFileSync(join(MIGRATIONS, 'journal.json'), 'utf8')) as { when: number; tag: string }[]
  for (const { when, tag } of journal.slice(0, LAST_MIGRATION_OF_PREVIOUS_VERSION + 1)) {
    database.exec(readFileSync(join(MIGRATIONS, `${tag}.sql`), 'utf8').replaceAll('--> statement-breakpoint', ''))
    database.prepare("INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('', ?)").run(when)
  }
  database.exec(rows)
  database.close()
}

/** A database of the first generation, whose columns have no fixed types. */
export function makeLegacyDatabase(userData: string, rows: string): void {
  const database = new DatabaseSync(join(userData, 'tolvan.db'))
  database.exec(`
    CREATE TABLE ssh_connections (
      id PRIMARY KEY, name, host, port, username, auth_type, private_key_path, use_agent, created_at, updated_at
    );
    CREATE TABLE projects (
      id PRIMARY KEY, name, path, git_remote, github_repository, base_ref, is_remote, remote_path, ssh_connection_id,
      created_at, updated_at
    );
    CREATE TABLE tasks (
      id PRIMARY KEY, project_id, name, status, branch, path, use_worktree, archived_at, created_at, updated_at
    );
    CREATE TABLE conversations (id PRIMARY KEY, task_id, title, provider, created_at, updated_at);
    ${rows}`)
  database.close()
}

/** Overwrites the first page of a table, as a failing disk would. Returns a function that repairs it. */
export function damageTable(file: string, table: string): () => void {
  const database = new DatabaseSync(file)
  const { page } = database.prepare('SELECT rootpage AS page FROM sqlite_master WHERE name = ?').get(table)!
  const { page_size: size } = database.prepare('PRAGMA page_size').get()!
  database.close()
  const start = (Number(page) - 1) * Number(size)
  const before = readFileSync(file).subarray(start, start + Number(size))
  const write = (bytes: Uint8Array) => {
    const handle = openSync(file, 'r+')
    writeSync(handle, bytes, 0, bytes.length, start)
    closeSync(handle)
  }
  write(new Uint8Array(Number(size)).fill(0xa5))
  return () => write(before)
}
