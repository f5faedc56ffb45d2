import { removeOrphans, sqlite } from '../../core/db/index.ts'
import { clearValuesOfImportedData } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { quoteIdentifier } from '../sources/index.ts'

/** The sign-in and the connected services. The secrets of SSH connections go with those. */
const KEPT_SECRETS = 'tolvan-*'

/** What is still to be ended or removed on machines and in folders. */
const KEPT_TABLES = ['task_machines', 'task_removals', 'session_removals', 'trusted_folders']

/** Deletes the person's data, but not what belongs to the account and this computer. */
export function clearDestinationDataPreservingSignIn(): void {
  for (const table of listUserTables()) {
    if (table === 'kv') clearValuesOfImportedData()
    else if (table === 'app_secrets') sqlite().prepare('DELETE FROM app_secrets WHERE key NOT GLOB ?').run(KEPT_SECRETS)
    else if (!KEPT_TABLES.includes(table)) sqlite().exec(`DELETE FROM ${quoteIdentifier(table)}`)
  }
}

/** All tables but SQLite's own, the record of migrations, and those in which the search index stores itself. */
function listUserTables(): string[] {
  const tables = sqlite().prepare(
    `SELECT name FROM pragma_table_list WHERE schema = 'main' AND type IN ('table', 'virtual')
       AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' AND name <> '__drizzle_migrations'`,
  )
  return tables.all().map(({ name }) => String(name))
}

/** In an order in which parents come first. */
const COPY_TABLE_ORDER = [
  'app_settings',
  'pull_request_users',
  'pull_requests',
  'pull_request_labels',
  'pull_request_assignees',
  'pull_request_checks',
  'ssh_connections',
  'projects',
  'project_remotes',
  'project_tags',
  'worktree_pools',
  'worktree_directories',
  'tasks',
  'task_folders',
  'conversations',
  'terminals',
  'messages',
  'editor_buffers',
]

/** Copies the data of the attached database `beta`, which may lack tables and columns. */
export function copyAttachedBetaTables(): void {
  for (const table of COPY_TABLE_ORDER) copyTable(table)
  copyTable('kv', "WHERE key GLOB 'prompt-library:*'")
}

function copyTable(table: string, condition = ''): void {
  const existing = columnsForTable('main', table)
  const columns = columnsForTable('beta', table)
    .filter(column => existing.includes(column))
    .map(quoteIdentifier)
    .join(', ')
  if (columns === '') return
  const source = `beta.${quoteIdentifier(table)} ${condition}`
  const found = Number(sqlite().prepare(`SELECT count(*) AS count FROM ${source}`).get()?.count)
  const copy = `INSERT OR IGNORE INTO main.${quoteIdentifier(table)} (${columns}) SELECT ${columns} FROM ${source}`
  const copied = Number(sqlite().prepare(copy).run().changes)
  if (copied < found) log.warn(`legacy-port: ${table}: ${found - copied} of ${found} rows could not be copied`)
}

function columnsForTable(schema: 'main' | 'beta', table: string): string[] {
  const columns = sqlite().prepare('SELECT name FROM pragma_table_info(?, ?)').all(table, schema)
  return columns.map(({ name }) => String(name))
}

/** Deletes projects with everything that belongs to them. */
export function deleteProjectsById(ids: ReadonlySet<string>): void {
  const remove = sqlite().prepare('DELETE FROM projects WHERE id = ?')
  for (const id of ids) remove.run(id)
  if (ids.size > 0) removeImportedOrphans()
}

/** Does what the foreign keys would have done, which are off during the import. */
export function removeImportedOrphans(): void {
  const counts = removeOrphans(sqlite())
  if (counts.size > 0) log.info('legacy-port: removed or detached rows without a parent', Object.fromEntries(counts))
}
