export {
  all,
  closeDatabase,
  db,
  first,
  run,
  sqlite,
  transaction,
  withoutFlushing,
  withoutWaiting,
} from './connection.ts'

export {
  copyOpenDatabase,
  copySqliteDatabase,
  damagedPath,
  fileTime,
  isDatabaseDamaged,
  moveDatabase,
  planReplacement,
  PREVIOUS_DB_FILENAME,
  readAllTables,
  removeDatabaseCopy,
} from './database-file.ts'
export { initializeDatabase } from './initialize.ts'
export { runBundledMigrations, withForeignKeysDisabled } from './migrations.ts'
export { removeOrphans } from './orphans.ts'
export { rescueDatabase } from './rescue.ts'
export { describeRescue } from './rescue-text.ts'
export { NOW, type NewRow, type Row, type Schema } from './schema.ts'
